// Brings a category's documents in line with its folders. It starts no run: what is new or changed waits for one.

import type { Stats } from 'node:fs';
import { basename, dirname } from 'node:path';
import { extensionOf } from '#common/paths';
import { oneAtATime } from '#common/queues';
import type { KbSyncResult } from '#common/records/knowledge';
import { inBatches } from '#main/core/batches';
import { writeBehindGate } from '#main/core/gate';
import { isAsNoted } from '#main/core/store/storedPaths';
import { getCategory } from './categories';
import { insertDocuments, listWatchedDocuments, type WatchedDocument } from './documents';
import { FILES_AT_ONCE, liesUnder, lookAtFile, scanFolder, statsOf } from './folders';
import { deleteDocuments, resetDocuments } from './removal';

const ADDED_AT_ONCE = 1000;

const inLine = oneAtATime();

export function syncCategory(categoryId: string): Promise<KbSyncResult> {
  return inLine(async () => {
    const readDocuments = () => writeBehindGate(() => listWatchedDocuments(categoryId));
    const folders = await writeBehindGate(() => foldersOf(categoryId));
    const found = await scanFolders(folders);
    const { gone, changed } = await checkFiles(await readDocuments(), folders);

    // Looking may have taken minutes, in which the user and a run went on.
    const documents = await readDocuments();
    const outdated = documents.filter((document) => isSameReading(document, changed.get(document.id)));
    await resetDocuments(outdated.map(({ id }) => id));
    for (const { file_path } of await readDocuments()) found.delete(file_path);
    const added = await addFiles(categoryId, found);
    return { added, removed: await deleteDocuments(gone), modified: outdated.length };
  });
}

function foldersOf(categoryId: string): string[] {
  return getCategory(categoryId)?.watch_paths ?? [];
}

/** Each file once, with the bound folders through which it was reached. */
async function scanFolders(folders: string[]): Promise<Map<string, string[]>> {
  const found = new Map<string, string[]>();
  for (const folder of folders) {
    for (const path of await scanFolder(folder)) found.set(path, [...(found.get(path) ?? []), folder]);
  }
  return found;
}

async function checkFiles(documents: WatchedDocument[], folders: string[]) {
  const gone: string[] = [];
  const changed = new Map<string, WatchedDocument>();
  const check = async (document: WatchedDocument) => {
    const file = await lookAtFile(document.file_path);
    if (file === 'gone') {
      if (await isHomeThere(document, folders)) gone.push(document.id);
    } else if (file !== 'unknown' && document.status === 'ready' && hasChanged(document, file)) {
      changed.set(document.id, document);
    }
  };
  for await (const batch of inBatches(documents, FILES_AT_ONCE)) await Promise.all(batch.map(check));
  return { gone, changed };
}

/** The bound folders that hold a document, or else its own, go with a drive that is unplugged; its files come back. */
async function isHomeThere({ file_path }: WatchedDocument, folders: string[]): Promise<boolean> {
  const bound = folders.filter((folder) => liesUnder(file_path, folder));
  const homes = await Promise.all((bound.length ? bound : [dirname(file_path)]).map(statsOf));
  return homes.every(Boolean);
}

/** Whether the file is another than the last run read */
export function hasChanged(document: WatchedDocument, file: Stats): boolean {
  return document.file_mtime === null ? file.mtimeMs > Date.parse(document.created_at) : !isAsNoted(document, file);
}

function isSameReading(now: WatchedDocument, before?: WatchedDocument): boolean {
  return now.status === before?.status && now.file_mtime === before.file_mtime && now.file_size === before.file_size;
}

/** Leaves out what lies in a folder that has been unbound since the scan. */
async function addFiles(category_id: string, files: Map<string, string[]>): Promise<number> {
  let added = 0;
  for await (const batch of inBatches([...files], ADDED_AT_ONCE)) {
    added += await writeBehindGate(() => {
      const bound = foldersOf(category_id);
      const documents = batch
        .filter(([, folders]) => folders.some((folder) => bound.includes(folder)))
        .map(([path]) => ({ category_id, name: basename(path), file_path: path, file_type: extensionOf(path) }));
      return insertDocuments(documents).length;
    });
  }
  return added;
}
