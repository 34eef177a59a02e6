// Some services put a whole picture where its address belongs, and earlier versions stored it so: every list carried it.
import { existsSync } from 'node:fs';
import { getDatabase } from '#main/core/store/database';
import { getAbsolutePath } from '#main/files/paths';
import { addToCreation } from '#main/gallery/archive';
import { getListedGeneration, updateGeneration } from './generations';
import { decodePicture } from './pictureData';
import { saveImageToFile } from './resultFiles';

/** At the start, before a page asks for a list. Where the record has no file, the picture becomes one first. */
export async function emptyInlineResults(): Promise<void> {
  const ids = getDatabase()
    .prepare<[], string>("SELECT id FROM image_generations WHERE substr(result_url, 1, 5) = 'data:'")
    .pluck()
    .all();
  for (const id of ids) {
    await emptyInlineResult(id).catch((error) => console.error('[ImageGen] an inline result stays:', error));
  }
}

async function emptyInlineResult(id: string): Promise<void> {
  const { session_id, result_path = '', result_url = '' } = getListedGeneration(id) ?? {};
  const hasFile = result_path && existsSync(getAbsolutePath(result_path));
  const picture = hasFile ? undefined : decodePicture(result_url);
  if (!session_id || !picture) return updateGeneration(id, { result_url: '' });
  const saved = await saveImageToFile({ sessionId: session_id }, id, picture);
  updateGeneration(id, { status: 'done', result_path: saved, result_url: '', error: '' });
  addToCreation(saved);
}
