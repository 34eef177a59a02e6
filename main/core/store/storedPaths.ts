// After the data directory has moved, or came from another machine, records still name files at their former place.
import { type Stats, statSync } from 'node:fs';
import { join } from 'node:path';
import { isAbsolutePath } from '#common/localFile';
import { inBatches } from '../batches';
import { isSameTime } from '../files';
import { DATA_FOLDERS, getDataDir, readDataDirConfig } from '../installation/dataDir';
import { nameHere } from '../paths';
import { parseColumn } from './columns';
import { getDatabase } from './database';

const ROWS_AT_ONCE = 50; // some hold whole pictures
const LONGEST_PATH = 4096; // longer texts are image data, whose first character may be "/" too
const FILE_ADDRESS =
  /(local-file:[^\s?]*\?(?:[^\s&=]+=[^\s&]*&)*p=)([\w\-.!~*'()%]+?\.\w{2,5})(?=\)|[^\w\-.!~*'()%]|$)/g;
/** The fields of a canvas node that hold paths. The others hold words, which may look like one. */
const PATH_FIELD = /(^|_)path$/;

type Rebase = (value: string) => string;
interface Column {
  table: string;
  column: string;
  rebase: Rebase;
}

/** Every column that may hold the path of a file of ours, with the way it holds it. */
const COLUMNS: Column[] = [
  { table: 'gallery_items', column: 'file_path', rebase: rebasePath },
  { table: 'video_generations', column: 'local_path', rebase: rebasePath },
  { table: 'matting_tasks', column: 'source_image_path', rebase: rebasePath },
  { table: 'matting_tasks', column: 'result_path', rebase: rebasePath },
  { table: 'creative_templates', column: 'cover_image', rebase: rebasePath },
  { table: 'creative_templates', column: 'source_image', rebase: rebasePath },
  { table: 'creative_templates', column: 'example_ref_images', rebase: rebasePictures },
  { table: 'canvas_nodes', column: 'data', rebase: rebaseNode },
  { table: 'messages', column: 'content', rebase: rebaseAddresses },
  { table: 'messages', column: 'unfinished', rebase: rebaseAddresses },
  { table: 'image_generations', column: 'ref_images', rebase: rebaseReferences },
];

/** Points stored paths whose file now lies in the data directory in use to that file. */
export async function rebaseStoredPaths(): Promise<void> {
  for (const column of COLUMNS) await rebaseColumn(column);
  const follow = followerOf(await findFormerDirs());
  await rebaseColumn({ table: 'knowledge_bases', column: 'file_path', rebase: follow });
  await rebaseColumn({ table: 'kb_categories', column: 'watch_paths', rebase: (text) => rebaseJson(text, follow) });
}

async function rebaseColumn({ table, column, rebase }: Column): Promise<void> {
  const ids = getDatabase()
    .prepare<[], number>(`SELECT rowid FROM ${table} WHERE octet_length(${column}) > 0`)
    .pluck()
    .all();
  for await (const batch of inBatches(ids, ROWS_AT_ONCE)) {
    const database = getDatabase();
    const read = database.prepare<[number], string>(`SELECT ${column} FROM ${table} WHERE rowid = ?`).pluck();
    const write = database.prepare(`UPDATE ${table} SET ${column} = ? WHERE rowid = ?`);
    database.transaction(() => {
      for (const id of batch) {
        const value = read.get(id) ?? '';
        const rebased = orAsItWas(rebase, value);
        if (rebased !== value) write.run(rebased, id);
      }
    })();
  }
}

/** Whatever a value holds, it must not cost the user the restore of all others. */
function orAsItWas(rebase: Rebase, value: string): string {
  try {
    return rebase(value);
  } catch (error) {
    console.warn('A stored value was left as it was:', error);
    return value;
  }
}

/** What cannot be looked at is no file of ours. */
function lookAt(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

const partsOf = (path: string) => path.split(/[\\/]+/);

/** Where an absolute path leads in this data directory, for each `dir` that may have been the former one. */
function readingsOf(path: string): { dir: string; here: string }[] {
  if (path.length > LONGEST_PATH || !isAbsolutePath(path)) return [];
  const parts = partsOf(path);
  if (parts.includes('..')) return [];
  return parts.flatMap((part, index) => {
    if (!DATA_FOLDERS.includes(part)) return [];
    return { dir: parts.slice(0, index).join('/'), here: join(getDataDir(), ...parts.slice(index).map(nameHere)) };
  });
}

function rebasePath(path: string): string {
  // Windows writes the relative paths of videos with "\", which no other system reads.
  if (DATA_FOLDERS.some((folder) => path.startsWith(`${folder}\\`))) return path.replaceAll('\\', '/');
  return readingsOf(path).find(({ here }) => lookAt(here)?.isFile())?.here ?? path;
}

/** The paths in addresses of stored files, as messages show them. */
function rebaseAddresses(text: string): string {
  if (!text.includes('local-file:')) return text;
  return text.replace(FILE_ADDRESS, (address, start: string, encoded: string) => {
    try {
      const path = decodeURIComponent(encoded);
      const rebased = rebasePath(path);
      if (rebased === path) return address;
      const moved = encodeURIComponent(rebased.replaceAll('\\', '/'));
      // Markdown may take a parenthesis for the end of the address, so one without any stays without.
      return start + (/[()]/.test(encoded) ? moved : moved.replaceAll('(', '%28').replaceAll(')', '%29'));
    } catch {
      return address; // no encoded path
    }
  });
}

const rebasePicture = (picture: string) => rebaseAddresses(rebasePath(picture));

function rebasePictures(text: string): string {
  return rebaseJson(text, rebasePicture);
}

/** Most of them are whole pictures, which are not worth parsing. */
function rebaseReferences(text: string): string {
  return text.includes('local-file:') ? rebasePictures(text) : text;
}

function rebaseNode(text: string): string {
  return rebaseJson(text, (entry, key) => (PATH_FIELD.test(key) ? rebasePicture(entry) : rebaseAddresses(entry)));
}

function rebaseJson(text: string, rebase: (entry: string, key: string) => string): string {
  const value = parseColumn<unknown>(text, undefined);
  let isChanged = false;
  const rebased = JSON.stringify(value, (key, entry) => {
    if (typeof entry !== 'string') return entry;
    const moved = rebase(entry, key);
    isChanged ||= moved !== entry;
    return moved;
  });
  return isChanged ? rebased : text;
}

/** A file as it was noted earlier */
export interface NotedFile {
  file_mtime: number;
  file_size: number;
}

export function isAsNoted({ file_mtime, file_size }: NotedFile, { mtimeMs, size }: Stats): boolean {
  return size === file_size && isSameTime(file_mtime, mtimeMs);
}

/**
 * The directories whose documents came along into this one. Documents and bound folders may lie anywhere, and many a
 * folder elsewhere is named "images" or "skills" too.
 */
async function findFormerDirs(): Promise<Set<string>> {
  const dirs = [getDataDir(), readDataDirConfig().oldDataDir ?? getDataDir()];
  const former = new Set(dirs.map((dir) => partsOf(dir).join('/')));
  const documents = getDatabase()
    .prepare<[], { file_path: string } & (NotedFile | { file_mtime: null })>(
      'SELECT file_path, file_mtime, file_size FROM knowledge_bases',
    )
    .all();
  for await (const batch of inBatches(documents)) {
    for (const document of batch) {
      // Of one that no run has looked at nothing is known, so a file that is still there is the document.
      const isSame = (file?: Stats) =>
        file?.isFile() && (document.file_mtime === null ? !lookAt(document.file_path) : isAsNoted(document, file));
      const found = readingsOf(document.file_path).find(({ here }) => isSame(lookAt(here)));
      if (found) former.add(found.dir);
    }
  }
  return former;
}

/** The last reading, since one of the directories may lie in another. */
function followerOf(formerDirs: Set<string>): Rebase {
  return (path) => readingsOf(path).findLast(({ dir }) => formerDirs.has(dir))?.here ?? path;
}
