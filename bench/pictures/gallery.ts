/*
 * Times two things in a temporary store: fetching a page of a gallery with many items, and
 * importing a folder of pictures. Each stands beside the bare work, which is the page and the
 * count queried directly in SQLite, or the beginnings of the files read from the disk. The items
 * and the files are put in place before a clock starts.
 */
import { execSync } from 'node:child_process';
import { closeSync, mkdirSync, openSync, readdirSync, readSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { getDatabase, getDatabasePath } from '#main/core/store/database';
import { createCategory } from '#main/gallery/categories';
import { addFolder } from '#main/gallery/folders';
import { insertItems, listItemsPaged } from '#main/gallery/items';
import { grainyPicture } from '#main/testing/pictures';
import { medianTime, useTemporaryStore } from '../tools';

const ITEMS = 100_000;
const PICTURES = 10_000;
const PAGE = 30;

function emptyGallery() {
  getDatabase().exec('DELETE FROM gallery_categories WHERE is_system = 0');
}

/** Two categories with half of the items each. */
function fillGallery(): string {
  emptyGallery();
  const categories = ['one', 'two'].map((name) => createCategory({ name }).id);
  for (const [index, id] of categories.entries()) {
    const images = Array.from({ length: ITEMS / 2 }, (_, number) => ({
      path: `/pictures/${index}/${number}.png`,
      width: 1024,
      height: 1024,
      size: 1_000_000,
    }));
    insertItems(id, images);
  }
  return categories[0] as string;
}

async function writePictures(folder: string) {
  mkdirSync(folder);
  const picture = await grainyPicture(640, 480, 30).jpeg().toBuffer();
  // The same bytes under each name, so the picture is encoded just once.
  for (let index = 0; index < PICTURES; index++) writeFileSync(join(folder, `${index}.jpg`), picture);
}

/** Puts the files out of the system's cache, as those of a folder that is imported for the first time are. */
function forgetFiles(folder: string) {
  // With count=0 dd copies nothing and merely asks for the whole file to leave the cache. notrunc
  // keeps its contents, which dd would else cut to nothing, and fdatasync writes out pending data
  // first, since unwritten pages cannot be dropped.
  const forget = 'dd of={} oflag=nocache conv=notrunc,fdatasync count=0 status=none';
  execSync(`ls | xargs -P 8 -I{} ${forget}`, { cwd: folder });
}

function readBeginnings(folder: string) {
  const buffer = Buffer.allocUnsafe(32768);
  for (const name of readdirSync(folder)) {
    const file = openSync(join(folder, name), 'r');
    // Reads at most the first 32 KiB, over the last file's bytes, as just the reading counts.
    readSync(file, buffer, 0, buffer.length, 0);
    closeSync(file);
  }
}

export const measurements = [
  ...['one category', 'all categories'].map((where) => ({
    name: `a page of the gallery with ${ITEMS} items, ${where}`,
    async run() {
      useTemporaryStore();
      const filled = fillGallery();
      const category = where === 'one category' ? filled : null;
      const value = medianTime(101, () => listItemsPaged(category, '', 1, PAGE));
      const bare = new Database(getDatabasePath(), { readonly: true });
      const matching = `FROM gallery_items ${category ? `WHERE category_id = '${category}'` : ''}`;
      // rowid settles the order of items with the same created_at.
      const page = bare.prepare(`SELECT * ${matching} ORDER BY created_at DESC, rowid DESC LIMIT ${PAGE}`);
      const count = bare.prepare(`SELECT count(*) ${matching}`);
      const reference = medianTime(101, () => [page.all(), count.get()]);
      bare.close();
      return { value, reference, unit: 'ms', aim: 'at most 2 times' };
    },
  })),
  {
    name: `importing a folder of ${PICTURES} pictures, from the disk`,
    async run() {
      const folder = join(useTemporaryStore(), 'pictures');
      emptyGallery();
      await writePictures(folder);
      forgetFiles(folder);
      // One run only, as a second would find the files in the cache.
      const reference = medianTime(1, () => readBeginnings(folder));
      // The reference has brought the files back into the cache; without this the import would
      // start warm.
      forgetFiles(folder);
      const start = performance.now();
      await addFolder(createCategory({ name: '' }).id, folder, true);
      return { value: performance.now() - start, reference, unit: 'ms', aim: 'at most 2 times' };
    },
  },
];
