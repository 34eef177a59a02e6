// After the data directory has moved, or came from another machine, records still name files at their former place.
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { isAbsolutePath } from '#common/localFile';
import { inBatches } from '../batches';
import { DATA_FOLDERS, getDataDir } from '../installation/dataDir';
import { parseColumn } from './columns';
import { getDatabase } from './database';

const ROWS_AT_ONCE = 50; // some hold whole pictures
const LONGEST_PATH = 4096; // longer texts are image data, whose first character may be "/" too
const FILE_ADDRESS =
  /(local-file:[^\s?]*\?(?:[^\s&=]+=[^\s&]*&)*p=)([\w\-.!~*'()%]+?\.\w{2,5})(?=\)|[^\w\-.!~*'()%]|$)/g;

/** Every column that may hold an absolute path, with the way it holds it. */
const COLUMNS: { table: string; column: string; rebase: (value: string) => string }[] = [
  { table: 'gallery_items', column: 'file_path', rebase: rebasePath },
  { table: 'matting_tasks', column: 'source_image_path', rebase: rebasePath },
  { table: 'matting_tasks', column: 'result_path', rebase: rebasePath },
  { table: 'creative_templates', column: 'cover_image', rebase: rebasePath },
  { table: 'creative_templates', column: 'source_image', rebase: rebasePath },
  { table: 'creative_templates', column: 'example_ref_images', rebase: rebaseJson },
  { table: 'canvas_nodes', column: 'data', rebase: rebaseJson },
  { table: 'messages', column: 'content', rebase: rebaseAddresses },
  { table: 'image_generations', column: 'ref_images', rebase: rebaseReferences },
];

/** Points stored absolute paths whose file now lies in the data directory in use to that file. */
export async function rebaseStoredPaths(): Promise<void> {
  for (const { table, column, rebase } of COLUMNS) {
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
          const rebased = rebase(value);
          if (rebased !== value) write.run(rebased, id);
        }
      })();
    }
  }
}

function rebasePath(path: string): string {
  if (path.length > LONGEST_PATH || !isAbsolutePath(path)) return path;
  const parts = path.split(/[\\/]+/);
  if (parts.includes('..')) return path;
  for (const [index, part] of parts.entries()) {
    if (!DATA_FOLDERS.includes(part)) continue;
    const candidate = join(getDataDir(), ...parts.slice(index));
    if (statSync(candidate, { throwIfNoEntry: false })?.isFile()) return candidate;
  }
  return path;
}

/** The paths in addresses of stored files, as messages show them. */
function rebaseAddresses(text: string): string {
  if (!text.includes('local-file:')) return text;
  return text.replace(FILE_ADDRESS, (address, start: string, encoded: string) => {
    try {
      const path = decodeURIComponent(encoded);
      const rebased = rebasePath(path);
      return rebased === path ? address : start + encodeURIComponent(rebased.replaceAll('\\', '/'));
    } catch {
      return address; // no encoded path
    }
  });
}

/** Most of them are whole pictures, which are not worth parsing. */
function rebaseReferences(text: string): string {
  return text.includes('local-file:') ? rebaseJson(text) : text;
}

function rebaseJson(text: string): string {
  const value = parseColumn<unknown>(text, undefined);
  let isChanged = false;
  const rebased = JSON.stringify(value, (_key, entry) => {
    if (typeof entry !== 'string') return entry;
    const moved = isAbsolutePath(entry) ? rebasePath(entry) : rebaseAddresses(entry);
    isChanged ||= moved !== entry;
    return moved;
  });
  return isChanged ? rebased : text;
}
