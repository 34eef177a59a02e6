// Copying and removing a data directory's files.
import { lstatSync } from 'node:fs';
import { chmod, copyFile, lstat, mkdir, readdir, readlink, rename, rm, rmdir, symlink, utimes } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import Database from 'better-sqlite3';
import { inBatches } from '../batches';
import { besidePath, flushFile, isSameTime, whileWritable } from '../files';
import { DATA_DIR_MARKER, DATABASE_FILE, INSTALLATION_FILES } from '../installation/dataDir';
import { isPathUnder } from '../paths';
import { decodeName, rawPath } from './rawNames';

/** At the top of a directory: what belongs to the installation, and what is made anew. */
const MIGRATION_EXCLUDE_NAMES = [
  ...INSTALLATION_FILES,
  DATA_DIR_MARKER,
  '.thumb-cache',
  ...['-wal', '-shm', '-journal'].map((ending) => DATABASE_FILE + ending),
];
const MIGRATION_EXCLUDE_EXTS = ['.db-shm'];
/** A disk puts several files away in one go. */
const FLUSHED_AT_ONCE = 16;
/** A folder that is gone, or closed to us, cannot be deleted by us either. */
const PASSED_OVER = ['ENOENT', 'EACCES', 'EPERM'];

/** The relative paths of everything that a migration copies. `leftOut` is a folder inside that is not walked. */
export async function collectFiles(dir: string, leftOut = ''): Promise<string[]> {
  const found: string[] = [];
  async function walk(folder: string) {
    const entries = await readdir(rawPath(folder), { withFileTypes: true, encoding: 'buffer' }).catch((error) => {
      if (folder === dir || !PASSED_OVER.includes(error.code)) throw error; // an unreadable directory is not an empty one
      return [];
    });
    for (const entry of entries) {
      const name = decodeName(entry.name);
      const path = join(folder, name);
      if (folder === dir && MIGRATION_EXCLUDE_NAMES.includes(name)) continue;
      if (MIGRATION_EXCLUDE_EXTS.some((ending) => name.toLowerCase().endsWith(ending))) continue;
      if (path === leftOut) continue;
      if (entry.isDirectory()) await walk(path);
      else if (entry.isFile() || entry.isSymbolicLink()) found.push(relative(dir, path));
    }
  }
  await walk(dir);
  return found;
}

/** Copies a file or link with its dates; whoever finds the target finds it whole. */
export async function copyWhole(source: string, target: string): Promise<void> {
  await mkdir(rawPath(dirname(target)), { recursive: true });
  await putInPlace(target, async (beside) => {
    const [from, to] = [rawPath(source), rawPath(beside)];
    const stats = await lstat(from);
    if (stats.isSymbolicLink()) return symlink(await readlink(from, 'buffer'), to);
    await copyFile(from, to);
    await whileWritable(to, () => utimes(to, stats.atime, stats.mtime));
  });
}

/**
 * Copies a database that nobody has open, with the changes that still lie in its write-ahead log. `makeWay` runs when
 * the copy is complete and about to take its place.
 */
export async function copyDatabase(source: string, target: string, makeWay?: () => Promise<void>): Promise<void> {
  await putInPlace(target, async (beside) => {
    await copyFile(source, beside);
    await copyFile(`${source}-wal`, `${beside}-wal`).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error;
    });
    const copy = new Database(beside);
    try {
      copy.pragma('wal_checkpoint(TRUNCATE)');
    } finally {
      copy.close();
    }
    await flushFile(rawPath(beside));
    await makeWay?.();
  });
}

/** Done when a power cut can no longer take those of these files that are there. */
export async function flushFiles(dir: string, paths: string[]): Promise<void> {
  async function flush(path: string) {
    const stats = await lstat(rawPath(join(dir, path))).catch(() => undefined);
    if (stats?.isFile()) await flushFile(rawPath(join(dir, path)));
  }
  for await (const batch of inBatches(paths, FLUSHED_AT_ONCE)) await Promise.all(batch.map(flush));
}

export function isThere(path: string): boolean {
  try {
    return Boolean(lstatSync(rawPath(path), { throwIfNoEntry: false }));
  } catch {
    return false; // a file stands in place of its folder
  }
}

/**
 * Whether a file stands at the target already. A copy that a power cut left unfinished does not count: it has its
 * source's date, but not its size. With `newerWins` neither does one that is older than the source.
 */
export async function isTaken(source: string, target: string, newerWins: boolean): Promise<boolean> {
  const [from, to] = await Promise.all([source, target].map((path) => lstat(rawPath(path)).catch(() => undefined)));
  if (!from || !to) return Boolean(to);
  if (isSameTime(from.mtimeMs, to.mtimeMs)) return from.size === to.size;
  return !newerWins || from.mtimeMs < to.mtimeMs;
}

async function putInPlace(target: string, write: (beside: string) => Promise<unknown>): Promise<void> {
  const beside = besidePath(target);
  try {
    await write(beside);
    if (process.platform === 'win32') await chmod(target, 0o666).catch(() => {}); // no read-only file is replaced there
    await rename(rawPath(beside), rawPath(target));
  } catch (error) {
    await Promise.all(['', '-wal', '-shm'].map((ending) => rm(rawPath(beside + ending), { force: true })));
    throw error;
  }
}

/**
 * Removes a directory with everything in it but the paths to keep and the folders that lead to them. What cannot go
 * holds up nothing else; the first such failure is thrown at the end.
 */
export async function removeAround(dir: string, kept: string[]): Promise<void> {
  if (!kept.some((path) => isPathUnder(path, dir))) return rm(rawPath(dir), { recursive: true, force: true });
  const failures: unknown[] = [];
  for (const name of await readdir(dir, 'buffer')) {
    const path = join(dir, decodeName(name));
    if (!kept.includes(path)) await removeAround(path, kept).catch((error) => failures.push(error));
  }
  await rmdir(dir).catch(() => {}); // it still holds what was kept
  if (failures.length) throw failures[0];
}
