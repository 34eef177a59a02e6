/*
 * Brings sources into a project's folder and gathers what became of them in one summary. The entry
 * function sorts each source by kind and hands it to one of three importers, which share the run's
 * settings and append to the same summary. Files are archived first and converted from the
 * archived copy, because a move leaves nothing at the old path. Names already taken in the folder
 * are avoided by numbering, and what belongs to a renamed document follows its new name.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, parse } from 'node:path';
import { decodeText } from '#common/textEncoding';
import { copyTree, ensureUnique } from '../shared/files';
import { messageOf } from '../shared/tool';
import { convertFile, convertWebPage } from './convert';
import { deriveUrlBasename, isUrl } from './webAddress';

/**
 * A source can stand in several lists: a document whose conversion failed is in both archived and
 * skipped.
 */
interface ImportSummary {
  archived: string[];
  markdown: string[];
  notes: string[];
  skipped: string[];
}

interface FileClass {
  /**
   * The script is a file name in the converters' folder, and the extensions are in lower case with
   * their dot, as the lookup compares them.
   */
  script: string;
  extensions: string[];
  /** What messages call a file of this class. */
  label: string;
  /** What they call it where its conversion was not needed. */
  skippedNote: string;
  /**
   * Without it, Markdown that is already there gets listed with no note.
   */
  existingNote?: string;
}

const CONVERTED_CLASSES: FileClass[] = [
  {
    script: 'pdf_to_md.py',
    extensions: ['.pdf'],
    label: 'PDF',
    skippedNote: 'skipped PDF auto-conversion (same-stem MD provided)',
    existingNote: 'skipped (MD already exists)',
  },
  {
    script: 'ppt_to_md.py',
    extensions: ['.pptx', '.pptm', '.ppsx', '.ppsm', '.potx', '.potm'],
    label: 'PPT',
    skippedNote: 'skipped PPT auto-conversion',
  },
  {
    script: 'doc_to_md.py',
    extensions: [
      ...['.docx', '.doc', '.odt', '.rtf', '.epub', '.html', '.htm'],
      ...['.tex', '.latex', '.rst', '.org', '.ipynb', '.typ'],
    ],
    label: 'doc',
    skippedNote: 'skipped doc auto-conversion',
  },
];

const isMarkdown = (path: string) => ['.md', '.markdown'].includes(parse(path).ext.toLowerCase());

interface ImportRun {
  /** The project's folder for sources. */
  folder: string;
  /**
   * Whether sources leave their old place instead of being copied.
   */
  move: boolean;
  /** The stems of the Markdown files that came with this command, whose namesakes need no conversion. */
  markdownStems: Set<string>;
  summary: ImportSummary;
}

/** Archives sources in the project and turns into Markdown what can be; one source's failure never stops the others. */
export function importSources(projectPath: string, sources: string[], move: boolean): ImportSummary {
  if (!existsSync(projectPath)) throw new Error(`Project directory not found: ${projectPath}`);
  if (!sources.length) throw new Error('At least one source path or URL is required');
  const folder = join(projectPath, 'sources');
  mkdirSync(folder, { recursive: true });

  // Collected before the loop, so that for "a.pdf a.md" the PDF already knows of the Markdown
  // behind it. A path that does not exist must not count, or it would suppress a conversion and
  // bring nothing in its place.
  const markdownFiles = sources.filter((source) => !isUrl(source) && isMarkdown(source) && existsSync(source));
  const markdownStems = new Set(markdownFiles.map((source) => parse(source).name));
  const summary: ImportSummary = { archived: [], markdown: [], notes: [], skipped: [] };
  const run = { folder, move, markdownStems, summary };
  for (const source of sources) {
    // The order matters: addresses are no paths to look up, statSync throws on a missing path, and
    // a folder named like a Markdown file must not reach the importers.
    if (isUrl(source)) importWebPage(source, run);
    else if (!existsSync(source)) summary.skipped.push(`${source}: path not found`);
    else if (statSync(source).isDirectory()) summary.skipped.push(`${source}: directories not supported`);
    else if (isMarkdown(source)) importMarkdown(source, run);
    else importOther(source, run);
  }
  return summary;
}

function importWebPage(address: string, { folder, summary }: ImportRun): void {
  const name = deriveUrlBasename(address);
  // The record and the Markdown are numbered independently: for a taken name "h_a" they become
  // "h_a.url_2.txt" and "h_a_2.md".
  const record = ensureUnique(join(folder, `${name}.url.txt`));
  writeFileSync(record, `URL: ${address}\nImported: ${new Date().toISOString()}\n`);
  const markdownPath = ensureUnique(join(folder, `${name}.md`));
  try {
    convertWebPage(address, markdownPath);
    // Both paths enter the summary only after the conversion, so a failed address shows up once,
    // under skipped.
    summary.archived.push(record);
    summary.markdown.push(markdownPath);
  } catch (error) {
    summary.skipped.push(`${address}: ${messageOf(error)}`);
  }
}

/** Brings a file or folder to a free path like the given one, and returns that path. */
function archive(source: string, target: string, move: boolean): string {
  // Renaming or copying onto an existing file would replace it, so a free path is found first.
  const path = ensureUnique(target);
  if (move) renameSync(source, path);
  else copyTree(source, path);
  return path;
}

function importMarkdown(source: string, { folder, move, summary }: ImportRun): void {
  const assets = `${parse(source).name}_files`;
  const path = archive(source, join(folder, basename(source)), move);
  summary.archived.push(path);
  summary.markdown.push(path);
  // The picture folder is looked for beside the source, where it still lies even when the document
  // itself has just been moved.
  if (!existsSync(join(dirname(source), assets))) return;
  // The folder takes the stem the document got in the archive: "a_2.md" brings "a_2_files". That
  // name may be taken as well, so the references follow the path that archive returns.
  const archivedAssets = archive(join(dirname(source), assets), join(folder, `${parse(path).name}_files`), move);
  if (basename(archivedAssets) !== assets) renameReferences(path, assets, basename(archivedAssets));
}

/** Lets a document whose picture folder had to take another name find its own pictures, not those of a namesake. */
function renameReferences(path: string, formerFolder: string, folder: string): void {
  const asBytes = (text: string) => Buffer.from(text).toString('latin1'); // keeps a document in any encoding whole
  // Latin-1 gives one character for each byte and back again, so bytes outside the matches return
  // unchanged. The names sought are put into the same form, as UTF-8 bytes.
  let text = readFileSync(path, 'latin1');
  // Links may spell the folder plainly or percent-encoded, and each spelling is replaced by the
  // new name in the same spelling.
  for (const write of [asBytes, encodeURI]) {
    const escaped = write(formerFolder).replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
    // The name must start a part of a path and be followed by a slash, so "a_files/" is found in
    // "(a_files/1.png)" but not in "data_files/". The replacement is a function because a "$" in a
    // plain string could be read as a pattern.
    text = text.replace(new RegExp(`(?<=[\\s("'<=/])${escaped}(?=/)`, 'g'), () => write(folder));
  }
  writeFileSync(path, text, 'latin1');
}

function importOther(source: string, { folder, move, markdownStems, summary }: ImportRun): void {
  const path = archive(source, join(folder, basename(source)), move);
  summary.archived.push(path);
  // This stem is the one the user gave, to be compared with the given Markdown files. The archived
  // stem may carry a number, and the Markdown path follows that one: "b_2.PDF" leads to "b_2.md".
  const { name, ext } = parse(source);
  const extension = ext.toLowerCase();
  const markdownPath = join(folder, `${parse(path).name}.md`);
  const fileClass = CONVERTED_CLASSES.find(({ extensions }) => extensions.includes(extension));
  if (extension === '.txt') {
    // Plain text needs no outside script. It gets a numbered name where others would reuse
    // existing Markdown, so its content always comes in.
    const copy = ensureUnique(markdownPath);
    writeFileSync(copy, decodeText(readFileSync(path)));
    summary.markdown.push(copy);
  } else if (!fileClass) {
    summary.notes.push(`${source}: archived only, no automatic conversion`);
  } else if (markdownStems.has(name)) {
    summary.notes.push(`${source}: ${fileClass.skippedNote}`);
  } else if (existsSync(markdownPath)) {
    // Markdown of the archived file's stem is already in the folder and is listed as it stands,
    // without running the converter over it.
    summary.markdown.push(markdownPath);
    if (fileClass.existingNote) summary.notes.push(`${source}: ${fileClass.existingNote}`);
  } else {
    try {
      convertFile(fileClass.script, path, markdownPath);
      summary.markdown.push(markdownPath);
    } catch (error) {
      // The archived original stays in the folder and in the summary; only the Markdown is
      // lacking.
      summary.skipped.push(`${source}: ${fileClass.label} conversion failed (${messageOf(error)})`);
    }
  }
}
