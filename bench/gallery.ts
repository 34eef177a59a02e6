/*
 * Runs work against a gallery database in a temporary folder that holds one category, and clears
 * both away whether the work succeeds or fails.
 */
import { closeSync, mkdirSync, mkdtempSync, openSync, readdirSync, readSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import sharp from 'sharp';
import { closeDatabase, getDatabase, getDatabasePath } from '../main/core/database.js';
import { addFolder } from '../main/gallery/folders.js';
import { listItemsPaged } from '../main/gallery/items.js';

const ITEMS = 100_000;
const PICTURES = 10_000;
const PAGE = 30;
const CATEGORY = 'full';

/** A store of its own, gone at the end. */
async function withStore<Result>(run: (folder: string) => Result | Promise<Result>): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-bench-'));
  // Must precede getDatabase, so that the store opens in this folder.
  process.env.TRELLISK_USER_DATA = folder;
  try {
    getDatabase()
      .prepare("INSERT INTO gallery_categories (id, name) VALUES (?, '')")
      .run(CATEGORY);
    return await run(folder);
  } finally {
    // Closed first, since some systems refuse to delete a file that is open.
    closeDatabase();
    rmSync(folder, { recursive: true, force: true });
  }
}
