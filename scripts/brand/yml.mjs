// Reads and rewrites single values of installer.yml, and leaves the rest of its text as it is.
import { Refusal } from '../common.mjs';

/** Of the keys below a heading */
export const INDENT = '  ';

const linesWith = (key, indent) => new RegExp(`^(${indent}${key}:[ \\t]*)(.*?)([ \\t]*)$`, 'gm');

/** Answers the new text, and how many lines were rewritten. */
export function ymlReplace(text, key, value, indent = '') {
  let count = 0;
  // By a function: in a replacement text, an address's "$&" would be expanded.
  const replaced = text.replace(linesWith(key, indent), (_line, before, _old, after) => {
    count++;
    return before + value + after;
  });
  if (!count) throw new Refusal(`yml key not found: "${key}" (indent="${indent}")`);
  return { text: replaced, count };
}

export function ymlEscape(text) {
  return /^[\w./:-]+$/.test(text) ? text : `'${text.replaceAll("'", "''")}'`;
}

/** The value of a key, "" when there is none. */
export function ymlRead(text, key, indent = '') {
  const value = linesWith(key, indent).exec(text)?.[2] ?? '';
  if (/^'.*'$/.test(value)) return value.slice(1, -1).replaceAll("''", "'");
  return /^".*"$/.test(value) ? value.slice(1, -1) : value;
}
