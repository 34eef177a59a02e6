// A result on its way from the service's address into the data directory.
import { mkdirSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { nodeFileName } from '#common/canvasFileNames';
import { PICTURE_HEAD_BYTES, pictureExtension } from '#common/pictures/imageData';
import type { MattingSegmentInput } from '#common/records/matting';
import { getProjectImageDir } from '#main/canvas/folders';
import { pathIn } from '#main/core/files';
import { sendRequest } from '#main/core/http';
import { getDataDir } from '#main/core/installation/dataDir';

/** The page's next picture waits for it. */
const DOWNLOAD_LIMIT_MS = 180_000;
const PAUSE_BEFORE_REPEAT_MS = 1500;

/** Fails for an id that could lead out of its folder. */
export function checkIds({ canvasProjectId, canvasNodeId, taskId }: MattingSegmentInput): void {
  for (const id of [canvasProjectId, canvasNodeId, taskId]) if (id) pathIn('', id);
}

/** Creates the folder. */
export function resolveResultPath(taskId: string, { canvasProjectId, canvasNodeId }: MattingSegmentInput): string {
  if (canvasProjectId && canvasNodeId) {
    return pathIn(getProjectImageDir(canvasProjectId), `${nodeFileName(canvasNodeId, taskId)}.png`);
  }
  const folder = pathIn(getDataDir(), 'matting');
  mkdirSync(folder, { recursive: true });
  return pathIn(folder, `${taskId}.png`);
}

/** The picture is paid for: where it cannot be had, or breaks off, it is asked for once more. */
export async function downloadResult(url: string): Promise<Uint8Array[]> {
  const pieces = await download(url).catch(async () => {
    await pause(PAUSE_BEFORE_REPEAT_MS);
    return download(url);
  });
  if (!pieces.some(({ length }) => length)) throw new Error('下载结果图为空');
  if (!pictureExtension(Buffer.concat(pieces, PICTURE_HEAD_BYTES))) throw new Error('下载的结果不是图片');
  return pieces;
}

/** Into memory, since the data directory may move meanwhile; in pieces, since joining them would hold everything up. */
async function download(url: string): Promise<Uint8Array[]> {
  const response = await sendRequest(url, { timeoutMs: DOWNLOAD_LIMIT_MS });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`下载结果图失败 HTTP ${response.status}`);
  }
  const pieces: Uint8Array[] = [];
  for await (const piece of response.body ?? []) pieces.push(piece);
  return pieces;
}
