import { randomUUID } from 'node:crypto';
import { renameSync, rmSync, writeFileSync } from 'node:fs';
import { chmod, lstat, open, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

/** Joins ids or names to a folder, each of which must be one plain segment, so that the path stays in that folder. */
export function pathIn(folder: string, ...segments: string[]): string {
  for (const segment of segments) {
    const isPlain = typeof segment === 'string' && /^[^/\\:\0]+$/.test(segment) && !/^\.{1,2}$/.test(segment);
    if (!isPlain) throw new Error(`Invalid file name: ${segment}`);
  }
  return join(folder, ...segments);
}

/** Names may have 255 bytes; a longer one than this leaves no room for what is added to it. */
const ROOMY_NAME_BYTES = 200;

/** The name under which a file is written before it takes its place; it lies in the same folder. */
export function besidePath(path: string): string {
  const name = basename(path);
  const stem = Buffer.byteLength(name) > ROOMY_NAME_BYTES ? [...name].slice(0, ROOMY_NAME_BYTES / 4).join('') : name;
  return join(dirname(path), `${stem}.${randomUUID().slice(0, 8)}.tmp`);
}

/** Whether `besidePath` has made this name. */
export function isBesideName(name: string): boolean {
  return /\.[0-9a-f]{8}\.tmp$/.test(name);
}

/**
 * Whether a file still has the time, in milliseconds, that it had before it was copied or packed. Many an external drive
 * keeps hundredths of a second, and an archive whole seconds.
 */
export function isSameTime(before: number, now: number): boolean {
  const isWholeSecond = Math.round(now) % 1000 === 0;
  return Math.abs(now - before) < (isWholeSecond ? 2000 : 10);
}

/** Windows dates and flushes no read-only file, such as those of a Git folder. */
export async function whileWritable(path: string | Buffer, work: () => Promise<void>): Promise<void> {
  const stats = process.platform === 'win32' ? await lstat(path).catch(() => undefined) : undefined;
  if (!stats?.isFile() || stats.mode & 0o200) return work();
  await chmod(path, 0o666);
  try {
    await work();
  } finally {
    await chmod(path, 0o444);
  }
}

/** Puts on the disk what may so far stand in memory alone. */
export async function flushFile(path: string | Buffer): Promise<void> {
  await whileWritable(path, async () => {
    const file = await open(path, process.platform === 'win32' ? 'r+' : 'r');
    try {
      await file.datasync();
    } finally {
      await file.close();
    }
  });
}

type Content = string | Uint8Array | Iterable<Uint8Array> | AsyncIterable<Uint8Array>;

interface Replacing {
  /** `false` for what is made anew when a power cut has emptied it */
  flush?: boolean;
}

/**
 * Writes a file beside its place and renames it: whoever reads it finds the old content or the new, never half. It is
 * on the disk before that, so a record that names it afterwards outlasts no power cut without it.
 */
export function replaceFile(path: string, content: Content, options?: Replacing): Promise<void> {
  return replaceFileBy(path, (beside) => writeFile(beside, content), options);
}

/** The same for a file that `write` makes: a copy, a download. */
export async function replaceFileBy<T>(
  path: string,
  write: (beside: string) => Promise<T>,
  { flush = true }: Replacing = {},
): Promise<T> {
  const beside = besidePath(path);
  try {
    const written = await write(beside);
    if (flush) await flushFile(beside);
    await rename(beside, path);
    return written;
  } catch (error) {
    await rm(beside, { force: true }).catch(() => {}); // the first failure is the one to tell
    throw error;
  }
}

/** For the small files on which everything else rests: they also outlast a power cut right behind this call. */
export function replaceFileSync(path: string, content: string | Uint8Array, options?: { mode: number }): void {
  const beside = besidePath(path);
  try {
    writeFileSync(beside, content, { ...options, flush: true });
    renameSync(beside, path);
  } catch (error) {
    rmSync(beside, { force: true });
    throw error;
  }
}
