// What the image editor saves.

import { randomUUID } from 'node:crypto';
import { fileNameOf } from '#common/paths';
import type { ImageGeneration } from '#common/records/imageGeneration';
import { removeSavedFile } from '#main/files/removal';
import { getGeneration, insertGeneration, updateGeneration } from './generations';
import { decodePicture, type PictureData } from './pictureData';
import { saveImageToFile } from './resultFiles';
import { getOrCreateDefaultSession } from './sessions';
import { writeInTurn } from './writeInTurn';

/** The edit takes the place of the record's picture. The file that was generated stays, in the gallery too. */
export function saveEditedImage(id: string, imageData: string): Promise<ImageGeneration> {
  return writeInTurn(async () => {
    const record = requireGeneration(id);
    const result_path = await saveImageToFile({ sessionId: record.session_id }, `${id}_edited`, decodeEdit(imageData));
    const former = record.result_path;
    if (former === result_path) return record;
    updateGeneration(id, { result_path });
    if (former.includes('_edited.')) await removeSavedFile(former); // an earlier edit of another type
    return { ...record, result_path };
  });
}

/** A picture from the computer becomes a creation of its own. */
export function saveLocalEdited(sourcePath: string, imageData: string): Promise<ImageGeneration> {
  return writeInTurn(async () => {
    const id = randomUUID();
    const sessionId = getOrCreateDefaultSession();
    const name = fileNameOf(sourcePath);
    insertGeneration({
      id,
      session_id: sessionId,
      prompt: name ? `本地编辑：${name}` : '本地编辑',
      ref_images: [],
      model_provider_id: '',
      model_id: '',
      size: '1:1',
      quality: 'auto',
      result_path: await saveImageToFile({ sessionId }, id, decodeEdit(imageData)),
      status: 'done',
    });
    return requireGeneration(id);
  });
}

function requireGeneration(id: string): ImageGeneration {
  const record = getGeneration(id);
  if (!record) throw new Error(`Generation not found: ${id}`);
  return record;
}

/** A canvas that is too large for the browser exports as "data:,", which must not replace the last edit. */
function decodeEdit(imageData: string): PictureData {
  const picture = decodePicture(imageData);
  if (!picture) throw new Error('图片数据为空');
  return picture;
}
