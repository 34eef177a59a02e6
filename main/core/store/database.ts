// The one connection to the store. Ask for it anew in every function: it closes and reopens in mid-life.

import { existsSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { open as openFile } from 'node:fs/promises';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { messageOf } from '#common/errors';
import type { MissingData } from '#common/installation/dataDir';
import { membersOf } from '#common/loose';
import { applicationRoot } from '../installation/application';
import {
  DATABASE_FILE,
  damagedDatabaseName,
  getDataDir,
  missingDirectory,
  noteFreshDatabase,
} from '../installation/dataDir';
import { runMigrations } from './schemaSteps';

/** How much of the store a snapshot copies before others have their turn */
const PAGES_AT_ONCE = 200;

/** The `user_version` of a database that stands in for a missing one. Once that is back in its place, nothing says so. */
const STANDS_IN = 1;

let open: Database.Database | undefined;
let state: 'available' | 'moving' | 'ended' = 'available';
/** Whether this process created the file, and nobody but the seeders has written to it. */
let isUntouched = false;
let changesAtOpen = 0;
/** Whether the user has had this process begin anew beside a damaged file. */
let isSetAside = false;
let runSeeders = () => {};

/** Hands the store what fills it at every open: the store itself knows no service. */
export function provideSeeders(run: () => void): void {
  runSeeders = run;
}

export function getDatabasePath(): string {
  return join(getDataDir(), DATABASE_FILE);
}

/** The open store. The first call opens it and brings an older file up to date. */
export function getDatabase(): Database.Database {
  if (open) return open;
  if (state === 'moving') throw new Error('数据文件正在移动，请稍后再试');
  if (state === 'ended') throw new Error('The store is closed because the application is ending');
  const path = getDatabasePath();
  const hasLog = sizeOf(`${path}-wal`) > 0; // the last process was killed
  const isNew = !sizeOf(path);
  if (isNew && hasLog) putAside(); // SQLite would remove the log of an empty file
  const isExpected = isNew && !isSetAside && noteFreshDatabase();
  isUntouched ||= isNew;
  try {
    if (hasLog && !isNew) expectReadable(path);
    open = new Database(path); // in its place before the steps and seeders run, since they ask for it too
    if (isExpected) open.pragma(`user_version = ${STANDS_IN}`);
    open.pragma('journal_mode = WAL');
    open.pragma('synchronous = FULL'); // a power cut must not take what was answered as saved
    open.pragma('foreign_keys = ON');
    open.exec(readFileSync(join(applicationRoot(), 'resources', 'schema.sql'), 'utf8'));
    runMigrations(open);
    runSeeders();
    changesAtOpen = countChanges(open);
    // With a log, closing it would write over the missing file that somebody has copied back meanwhile.
    if (standsIn(open)) open.pragma('journal_mode = DELETE');
    return open;
  } catch (error) {
    const failed = open;
    open = undefined; // the next call tries everything again
    failed?.close();
    throw new Error(`无法打开数据库 ${path}：${messageOf(error)}`, { cause: error });
  }
}

function standsIn(database: Database.Database): boolean {
  return database.pragma('user_version', { simple: true }) === STANDS_IN;
}

/** What was not found, so that the user works elsewhere. The page says so before anything is made. */
export function missingData(): MissingData | undefined {
  const usedInstead = getDataDir();
  const directory = missingDirectory();
  if (directory) return { what: 'directory', path: directory, usedInstead };
  if (standsIn(getDatabase())) return { what: 'database', path: getDatabasePath(), usedInstead };
}

/** The user goes on with the database that stands in for a missing one: from now on it is like any other. */
export function keepStandIn(): void {
  getDatabase().pragma('user_version = 0');
  getDatabase().pragma('journal_mode = WAL');
}

/** Whether an error says that the file itself is damaged, and not only locked, closed to us or on a full disk. */
export function tellsOfDamage(error: unknown): boolean {
  const codes = [error, membersOf(error).cause].map((each) => String(membersOf(each).code));
  return codes.some((code) => /^SQLITE_(CORRUPT|NOTADB)/.test(code));
}

const sizeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size ?? 0;

/** A connection that may write ends by writing the log into the file, however damaged that is, and removes it. */
function expectReadable(path: string): void {
  const database = new Database(path, { readonly: true });
  try {
    database.prepare('SELECT 1 FROM sqlite_schema').get();
  } finally {
    database.close();
  }
}

/** Leaves a damaged store beside the empty one that the next `getDatabase` makes. */
export function setDatabaseAside(): void {
  closeDatabase();
  putAside();
  isSetAside = true;
}

/** Renames the file with its log, which may hold the newest work. */
function putAside(): void {
  const path = getDatabasePath();
  const aside = join(getDataDir(), damagedDatabaseName());
  // The log first: it must never meet a new database.
  for (const ending of ['-wal', '']) if (existsSync(path + ending)) renameSync(path + ending, aside + ending);
  rmSync(`${path}-shm`, { force: true });
}

function countChanges(database: Database.Database): number {
  return database.prepare('SELECT total_changes()').pluck().get() as number;
}

/** Closes the store; the next `getDatabase` opens it again. */
export function closeDatabase(): void {
  if (open && countChanges(open) > changesAtOpen) isUntouched = false;
  open?.close();
  open = undefined;
}

/** Closes the store at quit: whoever comes late gets an error instead of a file that opens again. */
export function closeDatabaseForGood(): void {
  state = 'ended';
  closeDatabase();
}

/** Keeps the store closed while its file is copied or replaced. `work` learns whether that file holds nobody's work. */
export async function whileDatabaseIsClosed<T>(work: (isUntouched: boolean) => Promise<T>): Promise<T> {
  closeDatabase();
  const wasUntouched = isUntouched;
  isUntouched = false;
  if (state === 'available') state = 'moving';
  try {
    return await work(wasUntouched);
  } finally {
    if (state === 'moving') state = 'available';
  }
}

/** Writes the state of the open store into a new file, while everybody works on. */
export async function snapshotDatabase(target: string, signal?: AbortSignal): Promise<void> {
  // The last step flushes the file and blocks meanwhile, so it waits until another thread has flushed the bulk.
  const file = await openFile(target, 'a');
  let bulk: 'unflushed' | 'flushing' | 'flushed' = 'unflushed';
  async function flushBulk() {
    bulk = 'flushing';
    await file.datasync().catch(() => {}); // a disk that fails here fails the steps that follow too
    bulk = 'flushed';
  }
  try {
    await getDatabase().backup(target, {
      progress({ remainingPages }) {
        signal?.throwIfAborted();
        if (remainingPages > PAGES_AT_ONCE || bulk === 'flushed') return PAGES_AT_ONCE;
        if (bulk === 'unflushed') void flushBulk();
        return 0;
      },
    });
  } finally {
    await file.close();
  }
}
