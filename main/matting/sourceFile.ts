// What both services ask of a picture before it is sent.
import { readFile, stat } from 'node:fs/promises';
import { withoutNotes } from '#main/core/images';

export const MAX_FILE_SIZE = 40 * 1024 * 1024;

/** Nothing for a folder or a path that leads nowhere */
export async function sizeOfFile(path: string): Promise<number | undefined> {
  const found = await stat(path).catch(() => undefined);
  return found?.isFile() ? found.size : undefined;
}

/** The size of a file that is there and not empty */
export async function requireContent(path: string): Promise<number> {
  const size = await sizeOfFile(path);
  if (size === undefined) throw new Error(`文件不存在：${path}`);
  if (size === 0) throw new Error('文件为空');
  return size;
}

/** Upright, and without what a camera noted in it, such as the place; nothing for a picture that can go as it is. */
export async function redrawForSending(path: string): Promise<Uint8Array | undefined> {
  const bytes = await readFile(path);
  const redrawn = await withoutNotes(bytes).catch(() => bytes);
  return redrawn === bytes ? undefined : redrawn;
}
