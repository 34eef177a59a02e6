// Where the files of generated pictures lie, and how they get there.

import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { nodeFileName } from '#common/canvasFileNames';
import { messageOf } from '#common/errors';
import type { GenerateImagesOptions } from '#common/records/imageGeneration';
import { pathIn, replaceFile } from '#main/core/files';
import { getDataDir } from '#main/core/installation/dataDir';
import { type PictureData, toPicture } from './pictureData';
import { truncateError } from './transport/errorTexts';
import { download } from './transport/requests';
import type { Timing } from './transport/timing';

/**
 * The project decides on the folder and the node on the file name. An empty id counts as absent,
 * so a task stored without a canvas falls back to its session's folder.
 */
export interface OutputContext {
  sessionId: string;
  canvasProjectId?: string;
  canvasNodeId?: string;
}

/** Refuses ids that would lead out of their folder. */
export function assertPlainIds(options: Partial<GenerateImagesOptions>): void {
  const { sessionId, canvasProjectId, canvasNodeId, genId } = options;
  // The joined path is dropped, since the call matters only for its refusal. Absent and empty ids
  // are passed over.
  for (const id of [sessionId, canvasProjectId, canvasNodeId, genId]) if (id) pathIn('', id);
}

/** Answers the stored path. */
export async function saveImageToFile(context: OutputContext, name: string, picture: PictureData): Promise<string> {
  const { sessionId, canvasProjectId, canvasNodeId } = context;
  // Picture g1 of session s1 becomes images/s1/g1.png; for node n1 of project p1 it becomes
  // canvas/p1/n1_g1.png.
  const folder = canvasProjectId ? ['canvas', canvasProjectId] : ['images', sessionId];
  const stem = canvasNodeId ? nodeFileName(canvasNodeId, name) : name;
  const segments = [...folder, `${stem}.${picture.extension}`];
  const path = pathIn(getDataDir(), ...segments);
  await mkdir(dirname(path), { recursive: true });
  await replaceFile(path, picture.bytes);
  // Relative to the data folder and with slashes on every platform; getAbsolutePath leads back to
  // the file.
  return segments.join('/');
}

export async function downloadPicture(url: string, timing: Timing): Promise<PictureData> {
  try {
    const attempts = { timeoutMs: timing.downloadMs, errorPrefix: 'Image download error', timing };
    const bytes = await download(url, attempts);
    // Checked before the format, so that an empty answer is not reported as something other than a
    // picture.
    if (!bytes.length) throw new Error('返回内容为空');
    const picture = toPicture(bytes);
    if (!picture) throw new Error('返回的不是图片');
    return picture;
  } catch (error) {
    // The two errors thrown above pass through here as well and get the same frame. Only the cause
    // is cut, so the closing hint stays whole.
    throw new Error(`图片下载失败：${truncateError(messageOf(error))}（已保留原 URL，可手动复制访问）`);
  }
}
