// Brings a video from its address into a file: streamed, and whole or not at all.

import { createWriteStream, existsSync } from 'node:fs';
import { mkdir, open } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { isWebAddress } from '#common/paths';
import type { VideoGeneration } from '#common/records/videoGeneration';
import { pathIn, replaceFileBy } from '#main/core/files';
import { describeFetchError, sendRequest } from '#main/core/http';
import { getDataDir } from '#main/core/installation/dataDir';
import { preferredAddress, REFUSED } from './downloadState';
import { baseNameOf, extensionOf } from './fileNames';

export const INVALID_ADDRESS = '无效的视频地址';

/** Room for the network to go on while the disk writes */
const WRITE_BUFFER_BYTES = 1024 * 1024;
const PARTIAL_CONTENT = 206;

let allowed = new AbortController();
const running = new Set<Promise<unknown>>();

/** Runs work that `haltTransfers` aborts and waits for. */
export function runTransfer<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const transfer = work(allowed.signal).finally(() => running.delete(transfer));
  running.add(transfer);
  return transfer;
}

/** Until `allowTransfers`, new ones begin aborted. */
export async function haltTransfers(): Promise<void> {
  allowed.abort();
  await Promise.allSettled(running);
}

export function allowTransfers(): void {
  if (allowed.signal.aborted) allowed = new AbortController();
}

export function reasonOf(error: unknown): string {
  return (error instanceof Error && describeFetchError(error)) || '保存视频失败';
}

/**
 * `targetFor` names the file once the video's type is known. Until it is whole, it has another name. `leastSize` counts
 * where the answer names no length: such a one may end early without a sign.
 */
export async function downloadVideo(
  address: string,
  targetFor: (mimeType: string) => string,
  signal: AbortSignal,
  leastSize = 0,
) {
  if (!isWebAddress(address)) throw new Error(INVALID_ADDRESS);
  const { ok, status, headers, body } = await sendRequest(address, { signal });
  try {
    if (!ok || !body || status === PARTIAL_CONTENT) throw new Error(`${REFUSED} ${status}`);
    const mimeType = headers.get('content-type')?.split(';')[0]?.trim() || 'video/mp4';
    const path = targetFor(mimeType);
    await mkdir(dirname(path), { recursive: true });
    const fileSize = await replaceFileBy(path, async (beside) => {
      const size = await writeStream(body, beside, signal);
      if (size === 0) throw new Error('下载的视频文件为空');
      if (await beginsAsText(beside)) throw new Error('下载的内容不是视频');
      if (size < leastSize && !headers.has('content-length')) throw new Error('下载的视频不完整');
      return size;
    });
    return { path, fileSize, mimeType };
  } catch (error) {
    await body?.cancel().catch(() => {}); // an unread answer would hold its connection
    throw error;
  }
}

/** Pages and messages that stand in a video's place, whatever type they are given */
async function beginsAsText(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(1024));
    return /^\s*[<{["]/.test(buffer.toString('utf8', 0, bytesRead));
  } finally {
    await file.close();
  }
}

/** Ends only when the file is closed, also after a failure: one that is still being opened would outlive its removal. */
async function writeStream(chunks: AsyncIterable<Uint8Array>, path: string, signal: AbortSignal): Promise<number> {
  const file = createWriteStream(path, { highWaterMark: WRITE_BUFFER_BYTES });
  const closed = new Promise<void>((resolve) => file.once('close', resolve));
  await pipeline(chunks, file, { signal }).finally(() => closed);
  return file.bytesWritten;
}

/** Into the folder of the record's canvas project, or into that of all other videos. */
export async function downloadUrlToLibrary(record: VideoGeneration, signal: AbortSignal) {
  const address = preferredAddress(record);
  const root = getDataDir();
  const folder = record.canvas_project_id ? pathIn(root, 'canvas', record.canvas_project_id) : join(root, 'videos');
  const targetFor = (mimeType: string) => uniqueTargetPath(folder, baseNameOf(record), extensionOf(address, mimeType));
  const { path, fileSize, mimeType } = await downloadVideo(address, targetFor, signal, record.file_size);
  return { local_path: relative(root, path), file_size: fileSize, mime_type: mimeType };
}

function uniqueTargetPath(folder: string, baseName: string, extension: string): string {
  let path = pathIn(folder, baseName + extension);
  for (let number = 1; existsSync(path); number += 1) path = pathIn(folder, `${baseName}-${number}${extension}`);
  return path;
}
