/*
 * Runs the store against real SQLite files in a temporary folder, from the first file made to the
 * close at quit. The connection and its flags are module state in `database`, so a test stands for
 * several starts of the application by calling `closeDatabase` and then asking for the store
 * again. Between the two, the tests change the files directly, as a killed process, a user or an
 * older release would have left them. Most checks go through settings, whose reads and writes open
 * the store by themselves.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { beforeEach, expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '#main/testing/userData';
import { isDamagedDatabase } from '../installation/dataDir';
import {
  closeDatabase,
  getDatabase,
  keepStandIn,
  missingData,
  setDatabaseAside,
  snapshotDatabase,
  tellsOfDamage,
  whileDatabaseIsClosed,
} from './database';
import { getSetting, setSetting } from './settings';

const folder = useTemporaryUserData();
/**
 * This must be the very path that the store opens, because the tests plant, cut and remove files
 * here behind its back.
 */
const file = join(folder, 'trellisk.db');

beforeEach(() => {
  closeDatabase();
  for (const name of readdirSync(folder)) rmSync(join(folder, name), { recursive: true });
  writeFileSync(join(folder, 'data-path.json'), '{}'); // no first launch
});

/** Everything in the file but the rows of tables that the full-text index keeps for itself. */
function contentOf(database: Database.Database) {
  // The order of rows in the schema is the order of creation, so the comparison also notices an
  // object that was dropped and made again.
  const objects = database.prepare('SELECT type, name, sql FROM sqlite_schema ORDER BY rowid').all() as {
    type: string;
    name: string;
  }[];
  // The trailing underscore matters: `vector_chunks_fts` itself stays in the comparison, and only
  // the tables behind it are left out.
  const tables = objects.filter(({ type, name }) => type === 'table' && !name.startsWith('vector_chunks_fts_'));
  return { objects, rows: tables.map(({ name }) => [name, database.prepare(`SELECT * FROM ${name}`).all()]) };
}

// The seeded rows carry the time of their insertion, so seeding them a second time would show as a
// difference.
test('a new file holds all tables and seeds, and opening it again changes nothing', () => {
  const made = contentOf(getDatabase());
  const names = made.objects.map(({ name }) => name);
  expect(names).toEqual(expect.arrayContaining(['canvas_characters', 'idx_video_generations_deleted']));
  expect(getDatabase().prepare('SELECT id FROM gallery_categories ORDER BY sort_order').pluck().all()).toEqual([
    '__sys_creation__',
    '__sys_matting__',
  ]);
  closeDatabase();
  expect(contentOf(getDatabase())).toEqual(made);
});

test('a file of the first version keeps its rows and gets what it lacks', () => {
  const old = new Database(file);
  old.exec(`
    CREATE TABLE bots (id TEXT PRIMARY KEY, name TEXT NOT NULL);
    CREATE TABLE conversations (id TEXT PRIMARY KEY, bot_id TEXT, title TEXT, updated_at TEXT);
    CREATE TABLE canvas_projects (id TEXT PRIMARY KEY, title TEXT, vision_provider_id TEXT); -- broken off before the next
    CREATE TABLE video_generations (id TEXT PRIMARY KEY, cloud_task_id TEXT, status TEXT, created_at TEXT, download_status TEXT);
    CREATE TABLE creative_templates (id TEXT PRIMARY KEY, category_id TEXT, source_type TEXT, created_at TEXT);
    CREATE TABLE vector_chunks (id TEXT PRIMARY KEY, knowledge_base_id TEXT, content TEXT, embedding BLOB, token_count INTEGER);
    CREATE TABLE skills (id TEXT PRIMARY KEY, name TEXT, description TEXT, function_def TEXT DEFAULT '{}',
      implementation TEXT, source TEXT, version TEXT, enabled INTEGER, created_at TEXT);
    INSERT INTO bots VALUES ('b', '老助手');
    INSERT INTO conversations VALUES ('c', 'b', '旧对话', '2024-01-01');
    INSERT INTO canvas_projects VALUES ('p', '旧画布', '');
    INSERT INTO vector_chunks VALUES ('v', 'k', 'full text search', NULL, 3);
  `);
  old.close();

  const database = getDatabase();
  // `toEqual` wants exactly these columns, so a new column of `bots` has to be added here as well.
  expect(database.prepare('SELECT * FROM bots').get()).toEqual({
    id: 'b',
    name: '老助手',
    kb_only: 0,
    prompt_skill_dirs: '[]',
    tool_approval: 'destructive',
    enable_image_gen: 0,
  });
  expect(database.prepare('SELECT * FROM conversations').get()).toMatchObject({ title: '旧对话', title_by_user: 0 });
  expect(database.prepare('SELECT * FROM canvas_projects').get()).toMatchObject({
    layout_direction: 'LR',
    concurrency: 1,
    vision_model_id: '',
  });
  // The chunk was stored before the index existed, so it is found only if `fillEmptyFullText` has
  // copied it.
  const search = "SELECT chunk_id FROM vector_chunks_fts WHERE vector_chunks_fts MATCH 'search'";
  expect(database.prepare(search).pluck().all()).toEqual(['v']);
});

test('a file of the last release gets every column that a new one has', () => {
  // Sorted, because `ALTER TABLE` puts a column at the end while a new file may have it elsewhere.
  const columnsOf = (table: string) =>
    (getDatabase().pragma(`table_info(${table})`) as { name: string }[]).map(({ name }) => name).sort();
  const released = readFileSync(join(import.meta.dirname, 'fixtures/released-columns.txt'), 'utf8')
    .trim()
    .split('\n');
  // A line such as `bots: id name` splits into the table `bots` and the columns `id` and `name`.
  const tables = released.map((line) => line.split(/:? /)).map(([table = '', ...columns]) => ({ table, columns }));
  const fresh = tables.map(({ table }) => columnsOf(table));
  // SQLite refuses to drop a column that an index uses. Indexes without SQL text belong to primary
  // keys and unique constraints and cannot be dropped, so they are left out.
  const indexes = "SELECT name FROM sqlite_schema WHERE type = 'index' AND sql IS NOT NULL";
  for (const name of getDatabase().prepare(indexes).pluck().all()) getDatabase().exec(`DROP INDEX ${name}`);
  for (const { table, columns } of tables) {
    const newer = columnsOf(table).filter((name) => !columns.includes(name));
    for (const name of newer) getDatabase().exec(`ALTER TABLE ${table} DROP COLUMN ${name}`);
  }
  closeDatabase();
  expect(tables.map(({ table }) => columnsOf(table))).toEqual(fresh);
});

test('a file that is no database fails with its cause, and opens once it is mended', () => {
  writeFileSync(file, 'not a database at all');
  expect(() => getDatabase()).toThrow('file is not a database');
  // The second call must fail in the same way: a failed opening leaves no half-open connection
  // behind for the next caller.
  expect(() => getDatabase()).toThrow('file is not a database');
  rmSync(file);
  expect(getSetting('temperature')).toBeNull();
});

test('a missing database is told at every start until it is back or the user goes on without it', () => {
  setSetting('temperature', '1');
  closeDatabase();
  const content = readFileSync(file);
  mkdirSync(join(folder, 'backups'), { recursive: true });
  rmSync(file);
  expect(missingData()).toMatchObject({ what: 'database', path: file });
  closeDatabase();
  // The mark is the `user_version` within the file, so it outlasts the close although the file is
  // no longer new.
  expect(missingData()).toMatchObject({ what: 'database' });

  setSetting('temperature', '2');
  writeFileSync(file, content); // while the other one is open
  closeDatabase();
  expect([missingData(), getSetting('temperature')]).toEqual([undefined, '1']);
  closeDatabase();

  // An empty file counts as missing. Its log is renamed away before a new database is made, since
  // it belongs to other content.
  truncateSync(file);
  writeFileSync(`${file}-wal`, 'of a killed process');
  expect(missingData()).toMatchObject({ what: 'database' });
  setSetting('temperature', '3');
  keepStandIn();
  closeDatabase();
  expect([missingData(), getSetting('temperature')]).toEqual([undefined, '3']);
});

test('a damaged file is put aside with its log, and an empty store begins', async () => {
  getDatabase();
  closeDatabase();
  setSetting('temperature', '1');
  // Read while the store is open, when the new value stands in the log alone: closing would write
  // the log into the file and remove it.
  const [sound, log] = [readFileSync(file), readFileSync(`${file}-wal`)];
  const damaged = Buffer.alloc(sound.length, 'x'); // into a much shorter file SQLite writes no log
  // The close must come before the writing, or it would take away the log that a killed process
  // leaves.
  function endByKill(content: Buffer) {
    closeDatabase();
    writeFileSync(file, content);
    writeFileSync(`${file}-wal`, log);
  }
  endByKill(sound);
  expect(getSetting('temperature')).toBe('1');
  endByKill(damaged);
  let failure: unknown;
  try {
    getDatabase();
  } catch (error) {
    failure = error;
  }
  // `getDatabase` wraps what SQLite threw, so the code that tells of damage stands on the cause of
  // `failure`.
  expect([tellsOfDamage(failure), tellsOfDamage(new Error('SQLITE_BUSY'))]).toEqual([true, false]);

  mkdirSync(join(folder, 'backups'), { recursive: true });
  setDatabaseAside();
  expect(getSetting('temperature')).toBeNull();
  expect(missingData()).toBeUndefined();
  const aside = readdirSync(folder).filter(isDamagedDatabase).sort();
  expect(aside).toEqual([expect.stringMatching(/\.db$/), `${aside[0]}-wal`]);
  // Both are kept byte for byte, because the file is first tried with a read-only connection,
  // which does not write the log into it.
  expect(aside.map((name) => readFileSync(join(folder, name)))).toEqual([damaged, log]);
});

test('a snapshot can be written while others write', async () => {
  const copy = `${file}.copy`;
  setSetting('vector_model', '1');
  // Not awaited yet, so the next write falls into the time of the snapshot. Whether the copy holds
  // that write is left open; only the earlier one is checked.
  const written = snapshotDatabase(copy);
  setSetting('vector_type', '2');
  await written;
  const snapshot = new Database(copy, { readonly: true });
  expect(snapshot.prepare("SELECT value FROM settings WHERE key = 'vector_model'").pluck().get()).toBe('1');
  snapshot.close();
  rmSync(copy);
});

test('the store opens again after a close in mid-life, rests while files move, and stays closed at quit', async () => {
  setSetting('temperature', 'value');
  await whileDatabaseIsClosed(async () => {
    // The close has written the log into the file, so whoever copies the file alone gets
    // everything.
    expect(existsSync(`${file}-wal`)).toBe(false);
    expect(() => getDatabase()).toThrow('数据文件正在移动');
  });
  expect(getSetting('temperature')).toBe('value');

  // `closeDatabaseForGood` cannot be undone, so it is tried on a second instance of the module
  // with its own connection and state.
  vi.resetModules();
  const ending = await import('./database');
  ending.getDatabase();
  ending.closeDatabaseForGood();
  expect(() => ending.getDatabase()).toThrow('ending');
});
