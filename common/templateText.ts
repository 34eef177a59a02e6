// The text of a creative template: its placeholders, the variables behind them, and the prompt that values make of it.
// Cloud templates bring any text, so every step here takes time in proportion to its length.
import { entryOf, isRecord, listOf, textOf } from './loose';
import { FIELD_TYPES, type FieldType, TEMPLATE_LIMITS, type TemplateVariable } from './records/creativeTemplate';

// Blanks around the name are judged by hand: as part of the pattern they would take cubic time.
const PLACEHOLDER = /\{\{([^{}]+)\}\}/g;

/** The name between a placeholder's braces, which may be empty; none when line breaks make it no placeholder. */
function nameOf(inside: string): string | undefined {
  const name = inside.trim();
  const isValid = name ? !/[\r\n]/.test(name) : /[^\r\n]/.test(inside);
  return isValid ? name : undefined;
}

/** One after the other: `replace` would first collect every match. */
function* placeholdersIn(text: string) {
  for (const { 0: written, 1: inside = '', index } of text.matchAll(PLACEHOLDER)) {
    const name = nameOf(inside);
    if (name !== undefined) yield { name, written, index };
  }
}

function replacePlaceholders(text: string, replace: (name: string, written: string) => string): string {
  let result = '';
  let done = 0;
  for (const { name, written, index } of placeholdersIn(text)) {
    const replacement = replace(name, written);
    if (replacement === written) continue;
    result += text.slice(done, index) + replacement;
    done = index + written.length;
  }
  return result + text.slice(done);
}

/** The names of the placeholders in their order, repeats included. */
export function findPlaceholders(text: string): string[] {
  return Array.from(placeholdersIn(text), ({ name }) => name).filter(Boolean);
}

export function toPlaceholder(name: string): string {
  return `{{${name}}}`;
}

export function isValidKey(key: string): boolean {
  return /^[a-z][a-z0-9_]*$/.test(key);
}

export function toFieldType(value: unknown): FieldType {
  return FIELD_TYPES.find((type) => type === value) ?? 'text';
}

export function isChoice(type: FieldType): boolean {
  return type === 'select' || type === 'multi_select';
}

/** A required line of text */
export function textVariable(key: string, label: string, placeholder = ''): TemplateVariable {
  return { key, label, type: 'text', required: true, placeholder, default: '', options: [] };
}

function normalizeVariableKey(written: string, fallback: string, used: TemplateVariable[]): string {
  const plain = written.toLowerCase().replace(/[^a-z0-9]+/g, '_');
  const named = plain.replace(/^_|_$/g, '') || fallback;
  const base = /^[a-z]/.test(named) ? named : `field_${named}`;
  let key = base;
  for (let count = 2; used.some((variable) => variable.key === key); count++) key = `${base}_${count}`;
  return key;
}

/** How the entries of a variable list are read; a model's draft is read differently from what is stored. */
export interface EntryRules {
  isSkipped(entry: Record<string, unknown>): boolean;
  isRequired(value: unknown): boolean;
  readText(value: unknown, limit: number): string;
  readOptions(values: unknown[]): string[];
}

const STORE_RULES: EntryRules = {
  isSkipped: () => false,
  isRequired: (value) => Boolean(value ?? true),
  readText: (value, limit) => textOf(value).slice(0, limit),
  readOptions(values) {
    const options = values.map((value) => textOf(value).trim()).filter(Boolean);
    return [...new Set(options.slice(0, TEMPLATE_LIMITS.options))];
  },
};

function readEntry(entry: Record<string, unknown>, key: string, rules: EntryRules): TemplateVariable {
  const options = rules.readOptions(listOf(entry.options));
  const type = toFieldType(entry.type);
  return {
    key,
    label: rules.readText(entry.label || key, TEMPLATE_LIMITS.label),
    type: isChoice(type) && !options.length ? 'text' : type,
    required: rules.isRequired(entry.required),
    placeholder: rules.readText(entry.placeholder, TEMPLATE_LIMITS.placeholder),
    default: rules.readText(entry.default, TEMPLATE_LIMITS.default),
    options,
  };
}

export interface TemplateContent {
  prompt_template: string;
  variables: TemplateVariable[];
}

/**
 * Makes prompt and variables agree: keys become valid and distinct, a placeholder without a variable gets one (or goes,
 * when there is no room), and a variable without a placeholder goes.
 */
export function normalizeTemplateContent(prompt: string, entries: unknown, rules = STORE_RULES): TemplateContent {
  const variables: TemplateVariable[] = [];
  /** From what a placeholder may be called to its key; of entries that were written alike the last one counts. */
  const keys = new Map<string, string>();
  const isFull = () => variables.length >= TEMPLATE_LIMITS.variables;

  for (const [index, entry] of listOf(entries).entries()) {
    if (isFull()) break;
    if (!isRecord(entry) || rules.isSkipped(entry)) continue;
    const written = textOf(entry.key).trim();
    const key = normalizeVariableKey(written, `field_${index + 1}`, variables);
    keys.set(written || key, key).set(key, key);
    variables.push(readEntry(entry, key, rules));
  }

  const prompt_template = replacePlaceholders(prompt, (name) => {
    if (!keys.has(name) && !isFull()) {
      const key = normalizeVariableKey(name, `field_${variables.length + 1}`, variables);
      keys.set(name, key).set(key, key);
      variables.push(textVariable(key, name.slice(0, TEMPLATE_LIMITS.label) || key));
    }
    const key = keys.get(name);
    return key ? toPlaceholder(key) : '';
  });

  const used = new Set<string>();
  for (const { name } of placeholdersIn(prompt_template)) used.add(name);
  return { prompt_template, variables: variables.filter(({ key }) => used.has(key)) };
}

/** What the user entered, by key: a list for a multiple choice, a text otherwise. */
export type TemplateValues = Record<string, string | string[] | null | undefined>;

/** Stands for an optional variable without a value, until its clause is taken out. */
const OPTIONAL_EMPTY_MARKER = '\uE000';
/** A clause with the marker, and the separator that opens it */
const MARKED_CLAUSE = /(?:^|[，,；;、])[^，,；;、\uE000]*\uE000[^，,；;、]*/g;
const EDGE = /[\s\u0085，,；;、]/;

function textOfValue(value: TemplateValues[string]): string {
  return Array.isArray(value) ? value.map(textOfValue).filter(Boolean).join(', ') : textOf(value).trim();
}

export function renderTemplatePrompt({ prompt_template, variables }: TemplateContent, values: TemplateValues): string {
  const optional = new Set(variables.filter(({ required }) => !required).map(({ key }) => key));
  const filled = replacePlaceholders(prompt_template, (key, written) => {
    return textOfValue(entryOf(values, key)) || (optional.has(key) ? OPTIONAL_EMPTY_MARKER : written);
  });
  return cleanupRenderedPrompt(filled);
}

function cleanupRenderedPrompt(text: string): string {
  const lines: string[] = [];
  for (const [line] of text.matchAll(/[^\n]+/g)) {
    const kept = trimEdges(line.replace(MARKED_CLAUSE, ''));
    if (kept) lines.push(kept);
  }
  return lines.join('\n');
}

/** By hand: a pattern that is anchored at the end takes quadratic time. */
function trimEdges(line: string): string {
  let start = 0;
  let end = line.length;
  while (start < end && EDGE.test(line.charAt(start))) start++;
  while (end > start && EDGE.test(line.charAt(end - 1))) end--;
  return line.slice(start, end);
}

/** The keys of the required variables that have no value. */
export function findMissingRequired({ variables }: TemplateContent, values: TemplateValues): string[] {
  const isEmpty = (value: TemplateValues[string]) => (Array.isArray(value) ? !value.length : !textOf(value).trim());
  return variables.filter(({ key, required }) => required && isEmpty(entryOf(values, key))).map(({ key }) => key);
}
