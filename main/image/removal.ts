// Deletes records together with their files and their places in the gallery.
import { removeCreationFile } from '#main/canvas/neededFiles';
import { inBatches } from '#main/core/batches';
import { getDatabase } from '#main/core/store/database';
import { removeByRelativePath } from '#main/gallery/archive';
import { deleteGenerationRows, listFailedIds } from './generations';
import { writeInTurn } from './writeInTurn';

const ROWS_AT_ONCE = 25; // some hold whole pictures

/** Answers how many records went. A file that cannot be removed stops nothing. */
export async function deleteGenerations(ids: string[]): Promise<number> {
  let deleted = 0;
  for await (const batch of inBatches(ids, ROWS_AT_ONCE)) deleted += await writeInTurn(() => deleteBatch(batch));
  return deleted;
}

export async function deleteGeneration(id: string): Promise<boolean> {
  return (await deleteGenerations([id])) > 0;
}

export async function clearFailedGenerations(): Promise<{ deleted: number }> {
  return { deleted: await deleteGenerations(listFailedIds()) };
}

async function deleteBatch(ids: string[]): Promise<number> {
  const paths = getDatabase().transaction(() => {
    const gone = deleteGenerationRows(ids);
    for (const path of gone) removeFromGallery(path);
    return gone;
  })();
  await Promise.all(paths.filter(Boolean).map(removeCreationFile));
  return paths.length;
}

function removeFromGallery(path: string): void {
  try {
    removeByRelativePath(path);
  } catch (error) {
    console.error('Failed to remove from gallery on delete:', error);
  }
}
