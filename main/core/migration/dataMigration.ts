// After a change of the data directory: brings the files of the directory used before over to the one in use.

import { existsSync, readdirSync, realpathSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';
import { messageOf } from '#common/errors';
import type {
  ConflictStrategy,
  MigrationCheck,
  MigrationProgress,
  MigrationResult,
} from '#common/installation/migration';
import type { AskingWindow } from '#common/protocol/operations';
import { inBatches } from '../batches';
import { whileOthersWait } from '../gate';
import { bundledSkillsDir } from '../installation/application';
import {
  clearOldDataDir,
  DATABASE_FILE,
  getDataDir,
  INSTALLATION_FILES,
  isDataDirActivated,
  noteDatabaseTaken,
  noteOutdated,
  readDataDirConfig,
  writeDataDirConfig,
  writeMarker,
} from '../installation/dataDir';
import { getDesktopDir, getUserDataDir } from '../installation/userData';
import { isPathUnder, isRootDir } from '../paths';
import { getDatabase, whileDatabaseIsClosed } from '../store/database';
import { rebaseStoredPaths } from '../store/storedPaths';
import { collectFiles, copyDatabase, copyWhole, flushFiles, isTaken, isThere, removeAround } from './dataFiles';

const MIGRATION_FILE_LIMIT = 20_000;
const SHOWN_CONFLICTS = 50;
/** A large file keeps one of the process's four threads for files busy; pictures must still load through another. */
const COPIED_AT_ONCE = 3;

interface Move {
  from: string;
  to: string;
  /** Whether the database in use began empty after the change, or is outdated, so that the earlier one is the user's. */
  isFresh: boolean;
}

/** The change of directory whose files may still come over, with real paths, since links can hide that two are one. */
function pendingMove(): Move | undefined {
  const { dataDir, oldDataDir, tookDatabase, outdatedDirs = {} } = readDataDirConfig();
  if (!dataDir || !oldDataDir || !isDataDirActivated() || isRootDir(oldDataDir) || !existsSync(oldDataDir)) return;
  const [from, to] = [realpathSync.native(oldDataDir), realpathSync.native(dataDir)];
  return from === to ? undefined : { from, to, isFresh: !tookDatabase && dataDir in outdatedDirs };
}

export async function checkMigration(): Promise<MigrationCheck> {
  const nothing = {
    needed: false,
    oldDir: '',
    newDir: '',
    fileCount: 0,
    tooMany: false,
    conflicts: [],
    conflictCount: 0,
  };
  if (readDataDirConfig().hasMoved) clearOldDataDir();
  const { dataDir = '', oldDataDir = '' } = readDataDirConfig();
  if (!oldDataDir || !isDataDirActivated()) return nothing;
  const move = pendingMove();
  const files = move ? await collectFiles(move.from, move.to) : [];
  if (!move || !files.length) {
    clearOldDataDir();
    return nothing;
  }
  // What began empty gives way as it is now: work that is done here later may stay.
  if (readDataDirConfig().outdatedDirs?.[dataDir] === 0) {
    getDatabase().pragma('wal_checkpoint(TRUNCATE)');
    noteOutdated(dataDir);
  }
  const conflicts: string[] = [];
  const isKept = keptFiles(move);
  for await (const batch of inBatches(files)) {
    const kept = await Promise.all(batch.map(isKept));
    conflicts.push(...batch.filter((_, index) => kept[index]));
  }
  return {
    needed: true,
    oldDir: oldDataDir,
    newDir: dataDir,
    fileCount: files.length,
    tooMany: files.length > MIGRATION_FILE_LIMIT,
    conflicts: conflicts.slice(0, SHOWN_CONFLICTS),
    conflictCount: conflicts.length,
  };
}

/** Tells whose place in the directory in use is taken, unless the user has the files replaced. */
function keptFiles(move: Move): (path: string) => Promise<boolean> {
  const givesWay = filesMadeHere(move);
  return async (path) => !givesWay(path) && isTaken(join(move.from, path), join(move.to, path), move.isFresh);
}

/** Tells which files the application made by itself in a directory that began empty: they give way to the user's. */
function filesMadeHere({ isFresh }: Move): (path: string) => boolean {
  if (!isFresh) return () => false;
  const shipped = bundledSkillsDir();
  const folders = (existsSync(shipped) ? readdirSync(shipped) : []).map((name) => join('skills', name) + sep);
  const files = [DATABASE_FILE, join('skills', '_meta.json')];
  return (path) => files.includes(path) || folders.some((folder) => path.startsWith(folder));
}

export function startMigration(
  window: AskingWindow,
  options?: { conflictStrategy?: ConflictStrategy },
): Promise<MigrationResult> {
  return migrateFiles((progress) => window.push('migration:progress', progress), options?.conflictStrategy);
}

/** Copies the old directory's files while the store is closed, and then points the records to their new places. */
export async function migrateFiles(
  onProgress: (progress: MigrationProgress) => void,
  strategy: ConflictStrategy = 'keep-existing',
): Promise<MigrationResult> {
  const move = pendingMove();
  const counts = { copied: 0, skipped: 0 };
  if (!move) return { success: false, ...counts, error: 'Old directory not found' };
  try {
    await whileOthersWait(async () => {
      await whileDatabaseIsClosed((isUntouched) => copyAll({ move, strategy, isUntouched, counts, onProgress }));
      await rebaseStoredPaths();
    });
    writeMarker(move.to);
    writeDataDirConfig({ ...readDataDirConfig(), hasMoved: true });
    return { success: true, ...counts };
  } catch (error) {
    return { success: false, ...counts, error: messageOf(error) };
  }
}

interface Copying {
  move: Move;
  strategy: ConflictStrategy;
  /** Whether the database in use holds nobody's work. */
  isUntouched: boolean;
  /** Kept up to date, so that they are right also when the copying fails. */
  counts: { copied: number; skipped: number };
  onProgress: (progress: MigrationProgress) => void;
}

async function copyAll({ move, strategy, isUntouched, counts, onProgress }: Copying): Promise<void> {
  const found = await collectFiles(move.from, move.to);
  const isKept = keptFiles(move);

  async function copyOne(path: string) {
    const [source, target] = [join(move.from, path), join(move.to, path)];
    if (strategy === 'keep-existing' && (await isKept(path))) {
      counts.skipped++;
    } else {
      if (path === DATABASE_FILE) await takeDatabase(source, target, isUntouched);
      else await copyWhole(source, target);
      counts.copied++;
    }
    onProgress({ current: counts.copied + counts.skipped, total: found.length, fileName: basename(path) });
  }

  const files = found.filter((path) => path !== DATABASE_FILE);
  const waiting = files.toReversed();
  async function copyWaiting() {
    for (let path = waiting.pop(); path; path = waiting.pop()) await copyOne(path);
  }
  const copiers = Array.from({ length: COPIED_AT_ONCE }, () =>
    copyWaiting().catch((error) => {
      waiting.length = 0;
      throw error;
    }),
  );
  const outcomes = await Promise.allSettled(copiers); // none may still be writing when this ends
  const failure = outcomes.find(({ status }) => status === 'rejected') as PromiseRejectedResult | undefined;
  if (failure) throw failure.reason;
  // The database comes last: until then, a migration that broke off begins again as if nothing had come over.
  if (files.length < found.length) await copyOne(DATABASE_FILE);
}

/** Puts the old directory's database in place of the one in use, which stays beside it if it may hold the user's work. */
async function takeDatabase(source: string, target: string, isUntouched: boolean): Promise<void> {
  await copyDatabase(source, target, async () => {
    if (!isUntouched && existsSync(target)) {
      const kept = keptDatabasePath();
      await rename(target, kept);
      console.log('The database that was in use is kept as', kept);
    }
    await Promise.all(['-wal', '-shm'].map((ending) => rm(target + ending, { force: true })));
  });
  noteDatabaseTaken();
}

function keptDatabasePath(): string {
  return join(getDataDir(), `trellisk-${new Date().toISOString().replace(/[:.]/g, '-')}.db`);
}

/** Deletes the directory used before, but nothing of the installation and nothing in the directory in use. */
export async function deleteOldDir(): Promise<{ success: boolean; error?: string }> {
  if (!isDataDirActivated()) return { success: false, error: '新的数据目录尚未启用，请重启后再删除旧目录' };
  const move = pendingMove();
  if (!move) {
    clearOldDataDir();
    return { success: true };
  }
  try {
    const files = await collectFiles(move.from, move.to);
    for await (const batch of inBatches(files)) {
      const missing = batch.find((path) => !isThere(join(move.to, path)));
      if (missing) throw new Error(`旧目录中还有文件没有迁移，未删除：${missing}`);
    }
    await bringDatabaseAlong(move.from);
    await flushFiles(move.to, files);
  } catch (error) {
    // Nothing is deleted, and the next start asks again.
    writeDataDirConfig({ ...readDataDirConfig(), hasMoved: false });
    return { success: false, error: messageOf(error) };
  }
  try {
    if (isPathUnder(move.from, move.to)) throw new Error(`旧目录位于当前数据目录内，未删除：${move.from}`);
    const installation = [getDesktopDir(), ...INSTALLATION_FILES.map((name) => join(getUserDataDir(), name))];
    const others = [...installation, ...(readDataDirConfig().earlierDirs ?? [])];
    await removeAround(move.from, [move.to, ...others.filter(existsSync).map((path) => realpathSync.native(path))]);
    return { success: true };
  } catch (error) {
    return { success: false, error: messageOf(error) };
  } finally {
    clearOldDataDir();
  }
}

/** Saves a database that did not come over, because the one in use was kept, from going with its directory. */
async function bringDatabaseAlong(oldDir: string): Promise<void> {
  const database = join(oldDir, DATABASE_FILE);
  if (readDataDirConfig().tookDatabase || !existsSync(database)) return;
  const kept = keptDatabasePath();
  await copyDatabase(database, kept);
  console.log('The database of the old directory is kept as', kept);
}

/** Leaves everything as it is, so that the next start asks again. */
export function skipMigration(): true {
  return true;
}

/** Forgets the old directory and leaves its files where they are. */
export function abandonOldDataDir(): true {
  clearOldDataDir();
  return true;
}
