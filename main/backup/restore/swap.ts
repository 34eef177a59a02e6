// Exchanges entries of the data directory for extracted ones, all or none. A journal names the moves before the first
// is made and goes when the restored store works; whoever finds it, now or after a power cut, takes the moves back.

import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { parseRecord } from '#common/loose';
import { replaceFileSync } from '#main/core/files';
import { DATABASE_FILE, getDataDir } from '#main/core/installation/dataDir';
import { whileDatabaseIsClosed } from '#main/core/store/database';
import {
  BACKUP_DIR,
  flushNames,
  getBackupDir,
  inBackupDir,
  RESTORE_PREVIOUS_PREFIX,
  RESTORE_STAGING_PREFIX,
  safeRemove,
  timestamp,
} from '../folders';
import { isPlainName } from '../records';
import type { OnProgress } from '../task';
import { adoptRestoredStore, isPreserved, removeSqliteSidecars } from './liveData';

const JOURNAL_FILE = 'restore-in-progress.json';

interface Journal {
  /** The folder in `backups` that holds the extracted entries */
  staging: string;
  /** The one that receives what they replace */
  previous: string;
  /** The entries of the data directory that go aside */
  outgoing: string[];
  incoming: string[];
}

const journalPath = () => join(getDataDir(), BACKUP_DIR, JOURNAL_FILE);
const inDataDir = (name: string) => join(getDataDir(), name);
/** True also for a link that leads nowhere. */
const isThere = (path: string) => Boolean(lstatSync(path, { throwIfNoEntry: false }));
const movableIn = (folder: string) => readdirSync(folder).filter((name) => !isPreserved(name));

export function stagingDirOf(stamp: string): string {
  return inBackupDir(RESTORE_STAGING_PREFIX + stamp);
}

/** Removes what a restore has extracted, unless moves that could not be taken back still depend on it. */
export async function discardStaging(stamp: string): Promise<void> {
  if (readJournal()?.staging !== RESTORE_STAGING_PREFIX + stamp) await safeRemove(stagingDirOf(stamp));
}

/** Runs behind the gate. With `replacesAll` everything goes aside, otherwise only what the archive holds anew. */
export async function swapInStaged(stamp: string, replacesAll: boolean, onProgress: OnProgress): Promise<void> {
  let journal: Journal | undefined;
  try {
    await whileDatabaseIsClosed(async () => {
      removeSqliteSidecars();
      const incoming = movableIn(stagingDirOf(stamp));
      const chosen = replacesAll ? movableIn(getDataDir()) : incoming;
      journal = {
        staging: RESTORE_STAGING_PREFIX + stamp,
        previous: RESTORE_PREVIOUS_PREFIX + stamp,
        outgoing: chosen.filter((name) => isThere(inDataDir(name))),
        incoming,
      };
      mkdirSync(inBackupDir(journal.previous));
      replaceFileSync(journalPath(), JSON.stringify(journal, null, 2));
      await flushNames(getBackupDir());
      moveAll(journal, chosen, onProgress);
    });
    await adoptRestoredStore();
    if (journal) await closeJournal(journal);
  } catch (error) {
    console.error('[backup] failed to apply staging, full rollback:', error);
    await whileDatabaseIsClosed(async () => journal && (await rollBack(journal)));
    throw error;
  }
}

function moveAll({ staging, previous, outgoing, incoming }: Journal, chosen: string[], onProgress: OnProgress): void {
  for (const [index, name] of chosen.entries()) {
    if (outgoing.includes(name)) renameSync(inDataDir(name), join(inBackupDir(previous), name));
    onProgress({ phase: 'apply', current: index + 1, total: chosen.length, fileName: `归档当前数据：${name}` });
  }
  for (const [index, name] of incoming.entries()) {
    // What still stands there is a preserved entry under another spelling.
    if (!isThere(inDataDir(name))) renameSync(join(inBackupDir(staging), name), inDataDir(name));
    onProgress({ phase: 'apply', current: index + 1, total: incoming.length, fileName: `应用新数据：${name}` });
  }
}

/** The moves are on the disk before the journal goes, and that is gone before anybody relies on them. */
async function closeJournal({ staging, previous }: Journal): Promise<void> {
  for (const folder of [getDataDir(), inBackupDir(staging), inBackupDir(previous)]) await flushNames(folder);
  rmSync(journalPath(), { force: true });
  await flushNames(getBackupDir());
}

/**
 * Takes back the moves that were made, as the folders themselves tell, so it may be broken off and repeated. Answers
 * whether all went back; otherwise the journal stays for the next start.
 */
async function rollBack(journal: Journal): Promise<boolean> {
  const [staging, previous] = [inBackupDir(journal.staging), inBackupDir(journal.previous)];
  const isAside = (name: string) => isThere(join(previous, name));
  const hasComeIn = (name: string) =>
    !isThere(join(staging, name)) && isThere(inDataDir(name)) && (isAside(name) || !journal.outgoing.includes(name));
  let isWhole = true;

  function attempt(name: string, move: () => void) {
    try {
      if (name === DATABASE_FILE) removeSqliteSidecars();
      move();
    } catch (error) {
      isWhole = false;
      console.error('[backup] rollback move failed:', name, error);
    }
  }

  for (const name of journal.incoming.filter(hasComeIn)) {
    attempt(name, () => {
      mkdirSync(staging, { recursive: true });
      renameSync(inDataDir(name), join(staging, name));
    });
  }
  for (const name of journal.outgoing.filter(isAside)) {
    attempt(name, () => {
      // Whatever was made in its place meanwhile may hold somebody's work, and lies aside in its turn.
      if (isThere(inDataDir(name))) renameSync(inDataDir(name), join(previous, `${timestamp()}-${name}`));
      renameSync(join(previous, name), inDataDir(name));
    });
  }
  if (!isWhole) return false;
  await closeJournal(journal);
  await rmdir(previous).catch(() => {}); // it stays while it holds anything
  return true;
}

function readJournal(): Journal | undefined {
  if (!existsSync(journalPath())) return undefined;
  const { staging, previous, outgoing, incoming } = parseRecord(readFileSync(journalPath(), 'utf8')) ?? {};
  const areNames = (value: unknown): value is string[] => Array.isArray(value) && value.every(isPlainName);
  if (!isPlainName(staging) || !isPlainName(previous) || !areNames(outgoing) || !areNames(incoming)) return undefined;
  return { staging, previous, outgoing, incoming };
}

/** Called before anything looks at the data. Rather no start than one on a mixture of old and restored data. */
export async function undoInterruptedRestore(): Promise<void> {
  const journal = readJournal();
  if (!journal) return;
  if (!(await rollBack(journal))) {
    throw new Error(
      `上次恢复未完成，部分原有数据无法从 ${inBackupDir(journal.previous)} 移回，请关闭占用它们的程序后重试`,
    );
  }
  await safeRemove(inBackupDir(journal.staging));
}
