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
  flushNames,
  RESTORE_PREVIOUS_PREFIX,
  RESTORE_STAGING_PREFIX,
  restoreDirs,
  safeRemove,
  timestamp,
} from '../folders';
import { isPlainName } from '../records';
import type { OnProgress } from '../task';
import { exchangeStore, isPreserved, removeSqliteSidecars } from './liveData';

const JOURNAL_FILE = 'restore-in-progress.json';

/** Where one restore works */
export interface Place {
  folder: string;
  stamp: string;
}

interface Journal {
  /** Where it lies, with the two that it names */
  folder: string;
  /** The folder that holds the extracted entries */
  staging: string;
  /** The one that receives what they replace */
  previous: string;
  /** The entries of the data directory that go aside */
  outgoing: string[];
  incoming: string[];
}

const inDataDir = (name: string) => join(getDataDir(), name);
/** True also for a link that leads nowhere. */
const isThere = (path: string) => Boolean(lstatSync(path, { throwIfNoEntry: false }));
const movableIn = (folder: string) => readdirSync(folder).filter((name) => !isPreserved(name));

export function stagingDirOf({ folder, stamp }: Place): string {
  return join(folder, RESTORE_STAGING_PREFIX + stamp);
}

/** Removes what a restore has extracted, unless moves that could not be taken back still depend on it. */
export async function discardStaging(place: Place): Promise<void> {
  if (readJournal()?.staging !== RESTORE_STAGING_PREFIX + place.stamp) await safeRemove(stagingDirOf(place));
}

/** Runs behind the gate. With `replacesAll` everything goes aside, otherwise only what the archive holds anew. */
export async function swapInStaged(place: Place, replacesAll: boolean, onProgress: OnProgress): Promise<void> {
  let journal: Journal | undefined;
  try {
    await exchangeStore(async () => {
      const incoming = movableIn(stagingDirOf(place));
      const chosen = replacesAll ? movableIn(getDataDir()) : incoming;
      journal = {
        folder: place.folder,
        staging: RESTORE_STAGING_PREFIX + place.stamp,
        previous: RESTORE_PREVIOUS_PREFIX + place.stamp,
        outgoing: chosen.filter((name) => isThere(inDataDir(name))),
        incoming,
      };
      const { folder, ...moves } = journal;
      mkdirSync(join(folder, moves.previous));
      replaceFileSync(join(folder, JOURNAL_FILE), JSON.stringify(moves, null, 2));
      await flushNames(folder);
      moveAll(journal, chosen, onProgress);
    });
    if (journal) await closeJournal(journal);
  } catch (error) {
    console.error('[backup] failed to apply staging, full rollback:', error);
    await whileDatabaseIsClosed(async () => journal && (await rollBack(journal)));
    throw error;
  }
}

function moveAll(
  { folder, staging, previous, outgoing, incoming }: Journal,
  chosen: string[],
  onProgress: OnProgress,
): void {
  for (const [index, name] of chosen.entries()) {
    if (outgoing.includes(name)) renameSync(inDataDir(name), join(folder, previous, name));
    onProgress({ phase: 'apply', current: index + 1, total: chosen.length, fileName: `归档当前数据：${name}` });
  }
  for (const [index, name] of incoming.entries()) {
    // What still stands there is a preserved entry under another spelling.
    if (!isThere(inDataDir(name))) renameSync(join(folder, staging, name), inDataDir(name));
    onProgress({ phase: 'apply', current: index + 1, total: incoming.length, fileName: `应用新数据：${name}` });
  }
}

/** The moves are on the disk before the journal goes, and that is gone before anybody relies on them. */
async function closeJournal({ folder, staging, previous }: Journal): Promise<void> {
  for (const changed of [getDataDir(), join(folder, staging), join(folder, previous)]) await flushNames(changed);
  rmSync(join(folder, JOURNAL_FILE), { force: true });
  await flushNames(folder);
}

/**
 * Takes back the moves that were made, as the folders themselves tell, so it may be broken off and repeated. Answers
 * whether all went back; otherwise the journal stays for the next start.
 */
async function rollBack(journal: Journal): Promise<boolean> {
  const [staging, previous] = [join(journal.folder, journal.staging), join(journal.folder, journal.previous)];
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
  const folder = restoreDirs().find((dir) => existsSync(join(dir, JOURNAL_FILE)));
  if (!folder) return undefined;
  const text = readFileSync(join(folder, JOURNAL_FILE), 'utf8');
  const { staging, previous, outgoing, incoming } = parseRecord(text) ?? {};
  const areNames = (value: unknown): value is string[] => Array.isArray(value) && value.every(isPlainName);
  if (!isPlainName(staging) || !isPlainName(previous) || !areNames(outgoing) || !areNames(incoming)) return undefined;
  return { folder, staging, previous, outgoing, incoming };
}

/**
 * Called before this start looks at the data, though an attempt before it may have opened an empty store. Rather no start
 * than one on a mixture of old and restored data.
 */
export async function undoInterruptedRestore(): Promise<void> {
  const journal = readJournal();
  if (!journal) return;
  if (!(await whileDatabaseIsClosed(() => rollBack(journal)))) {
    throw new Error(
      `上次恢复未完成，部分原有数据无法从 ${join(journal.folder, journal.previous)} 移回，请关闭占用它们的程序后重试`,
    );
  }
  await safeRemove(join(journal.folder, journal.staging));
}
