// Taking things out of the knowledge base. Removing many chunks takes seconds, so documents are first put out of use,
// and their rows go last: whenever it is cut short, what remains is a document that waits for a run.
import type { KbCategory } from '#common/records/knowledge';
import { inBatches } from '#main/core/batches';
import { writeBehindGate } from '#main/core/gate';
import { changeFolders, deleteCategoryRow } from './categories';
import { removeChunks } from './chunks';
import { deleteDocumentRows, listDocumentIds, listWatchedDocuments, markPending } from './documents';
import { liesUnder } from './folders';

/** These look "pending" while their chunks go, but no run may take them. */
const leaving = new Set<string>();

export function isLeaving(documentId: string): boolean {
  return leaving.has(documentId);
}

/** Sends documents back to "pending", without chunks. */
export async function resetDocuments(ids: string[]): Promise<void> {
  await writeBehindGate(() => markPending(ids));
  await removeChunks(ids);
}

/** Answers how many went. Their files are never touched. */
export async function deleteDocuments(ids: string[]): Promise<number> {
  for (const id of ids) leaving.add(id);
  try {
    await resetDocuments(ids);
    let deleted = 0;
    for await (const batch of inBatches(ids, 2000)) deleted += await writeBehindGate(() => deleteDocumentRows(batch));
    return deleted;
  } finally {
    for (const id of ids) leaving.delete(id);
  }
}

export async function deleteKnowledgeBase(id: string): Promise<boolean> {
  return (await deleteDocuments([id])) > 0;
}

/** Takes its documents along, also those that a sync adds meanwhile. */
export async function deleteCategory(id: string): Promise<boolean> {
  for (;;) {
    const { documentIds, isDeleted } = await writeBehindGate(() => {
      const documentIds = listDocumentIds({ categoryId: id });
      return { documentIds, isDeleted: !documentIds.length && deleteCategoryRow(id) };
    });
    if (!documentIds.length) return isDeleted;
    await deleteDocuments(documentIds);
  }
}

/** Takes every document under the folder along, whoever added it. */
export async function unbindFolder(categoryId: string, folder: string): Promise<KbCategory | null> {
  const category = changeFolders(categoryId, (folders) => folders.filter((each) => each !== folder));
  const under = listWatchedDocuments(categoryId).filter(({ file_path }) => liesUnder(file_path, folder));
  await deleteDocuments(under.map(({ id }) => id));
  return category;
}
