/*
 * Tests the gallery through its operations and the archive functions, against a real database and
 * real files in a temporary data directory. Before each test the user's categories and all items
 * are deleted and one fresh category is made, whose id the tests share. Files and settings are not
 * reset, so tests use file names of their own, and the backfill test relies on its flag not having
 * been set before.
 */
import { mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { getDatabase } from '#main/core/store/database';
import { getSetting } from '#main/core/store/settings';
import { useTemporaryUserData } from '#main/testing/userData';
import { addToMatting, backfillCreationGallery, removeByRelativePath } from './archive';
import { galleryOperations as gallery } from './operations';

const dataDir = useTemporaryUserData();
const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
let category: string;

beforeEach(() => {
  // Items are deleted separately because the system categories stay, and theirs would stay with
  // them.
  getDatabase().exec('DELETE FROM gallery_categories WHERE is_system = 0; DELETE FROM gallery_items');
  category = gallery.createCategory({ name: '图片' }).id;
});

/**
 * Writes the same one-pixel picture to every path, whatever its extension, and returns the
 * absolute path of the first.
 */
function write(...paths: string[]) {
  for (const path of paths) {
    mkdirSync(join(dataDir, path, '..'), { recursive: true });
    writeFileSync(join(dataDir, path), Buffer.from(PNG, 'base64'));
  }
  return join(dataDir, paths[0] ?? '');
}

test('the system categories come first and cannot be changed', () => {
  expect(gallery.listCategories().map(({ name }) => name)).toEqual(['创作', '我的抠图', '图片']);
  expect(gallery.updateCategory(category, { name: '照片', description: '夏天' })).toMatchObject({ name: '照片' });
  // The empty description is stored, while the name that was left out survives from the change
  // before.
  expect(gallery.updateCategory(category, { description: '' })).toMatchObject({ name: '照片', description: '' });
  expect(gallery.updateCategory('none', { name: 'x' })).toBeNull();
  expect(() => gallery.updateCategory('__sys_creation__', { name: 'x' })).toThrow('系统分类不可编辑');
  expect(() => gallery.deleteCategory('__sys_matting__')).toThrow('系统分类不可删除');
  expect(gallery.deleteCategory('none')).toBe(false);
});

test('a category files a path once, and takes its items with it', () => {
  const path = write('a.PNG');
  expect(gallery.addFile(category, path)).toMatchObject({
    name: 'a.PNG',
    file_path: path,
    file_type: 'png',
    width: 1,
    height: 1,
    source: 'file',
  });
  // A path is unique within a category, not across them: the second category below accepts it.
  expect(gallery.addFile(category, path)).toBeNull();
  const other = gallery.createCategory({ name: '' }).id;
  expect(gallery.addFile(other, path)).not.toBeNull();
  expect(() => gallery.addFile('no category', path)).toThrow('FOREIGN KEY');
  expect(gallery.deleteCategory(other)).toBe(true);
  expect(gallery.getCategoryItemCount(other)).toBe(0);
  expect(gallery.listItemsPaged(null, '', 1, 10).total).toBe(1);
});

test('pages list the newest first, also among equal times, and search by name', () => {
  // With the clock held still, the 31 items have no difference in time to be sorted by. Only Date
  // is faked, so real timers keep running.
  vi.useFakeTimers({ toFake: ['Date'] });
  // No such files exist; filing a path does not require one.
  for (let index = 0; index < 31; index++) gallery.addFile(category, `/pictures/${index}_CAT.png`);
  vi.useRealTimers();
  gallery.addFile('__sys_creation__', '/pictures/abc.png');

  // Of 31 items at 30 a page, the first page runs from 30_CAT.png down to 1_CAT.png, which leaves
  // 0_CAT.png for the second.
  const first = gallery.listItemsPaged(category, '', 1, 30);
  expect([first.total, first.items.length, first.items[0]?.name]).toEqual([31, 30, '30_CAT.png']);
  expect(gallery.listItemsPaged(category, '', 2, 30).items.map(({ name }) => name)).toEqual(['0_CAT.png']);
  expect(gallery.listItemsPaged(category, 'cat', 1, 30).total).toBe(31);
  // Finds abc.png, as the underscore matches any one character; an empty category id searches all
  // of them.
  expect(gallery.listItemsPaged('', 'a_c', 1, 30).items).toHaveLength(1);
  expect(gallery.listItemsPaged(null, "' OR 1=1 --", 1, 30)).toEqual({ items: [], total: 0 });
});

test('a folder is imported once, without what is no picture, and with folders that link to themselves', async () => {
  const folder = join(dataDir, 'folder');
  // Only a.png, b.jpg and c.svg count as pictures. The text file holds picture bytes too, so it is
  // left out by its name alone.
  write('folder/a.png', 'folder/.png', 'folder/notes.txt', 'folder/deep/b.jpg', 'folder/deep/c.svg');
  // Leads from deep back to the folder itself, which would be walked without end if real paths
  // were not remembered.
  symlinkSync('..', join(folder, 'deep', 'back'));
  symlinkSync('nowhere', join(folder, 'broken.png'));
  expect(await gallery.addFolder(category, folder, false)).toEqual({ added: 1, skipped: 0 });
  // The second import begins before the first one has filed anything.
  const imports = await Promise.all([1, 2].map(() => gallery.addFolder(category, folder, true)));
  // Either import may win, hence the sorting. Both find three pictures with a.png already filed;
  // the winner adds the other two, and the loser has them turned away on insertion and skips all
  // three.
  expect(imports.sort((a, b) => a.added - b.added)).toEqual([
    { added: 0, skipped: 3 },
    { added: 2, skipped: 1 },
  ]);
  expect(gallery.listItemsPaged(category, 'b.jpg', 1, 1).items[0]).toMatchObject({
    file_path: join(folder, 'deep', 'b.jpg'),
    source: 'folder',
    folder_root: folder,
    folder_recursive: 1,
    width: 1,
  });
  expect(await gallery.addFolder(category, join(dataDir, 'missing'), true)).toEqual({ added: 0, skipped: 0 });
});

test('a sweep forgets the files that are gone', async () => {
  const [gone, kept] = [write('gone.png'), write('kept.png')];
  for (const path of [gone, kept]) gallery.addFile(category, path);
  // The missing file is filed in two categories, so the sweep of one leaves an item for the sweep
  // of all. That one again checks two items: this one and the kept one.
  gallery.addFile('__sys_creation__', gone);
  rmSync(gone);
  expect(await gallery.sync(category)).toEqual({ removed: 1, checked: 2 });
  expect(await gallery.sync()).toEqual({ removed: 1, checked: 2 });
  const [left] = gallery.listItemsPaged(null, '', 1, 10).items;
  expect(left?.file_path).toBe(kept);
  expect(gallery.removeItems([])).toBe(0);
  // The unknown id is not counted, and the file stays on disk although its item is gone.
  expect(gallery.removeItems([left?.id ?? '', 'none'])).toBe(1);
  expect(readdirSync(dataDir)).toContain('kept.png');
});

// Labels are trimmed, and the type's extension is added unless the label already ends in it, in
// either case. The long label is cut to 120 characters before that: three for the leading dots and
// slash, then 117 of the 200 letters.
test.each([
  { type: 'png', label: undefined, name: /^\d+_[0-9a-f]{8}\.png$/ },
  { type: 'JPEG', label: ' 海边.jpeg ', name: /^海边\.jpeg\.jpg$/ },
  { type: 'png', label: '猫.PNG', name: /^猫\.PNG$/ },
  { type: 'png', label: `../${'x'.repeat(200)}`, name: /^\.\.\/x{117}\.png$/ },
])('an upload of type $type named $label is stored under a name of its own', async ({ type, label, name }) => {
  const item = await gallery.addFromDataUri(category, `data:image/${type};base64,${PNG}`, label);
  expect(item?.name).toMatch(name);
  // The label shapes only the item's name. The path on disk is made of digits and hex, so a label
  // with slashes cannot lead out of the uploads folder.
  expect(item?.file_path.slice(dataDir.length)).toMatch(/^.gallery-uploads.\d+_[0-9a-f]{8}\.(png|jpg)$/);
  expect(item?.width).toBe(1);
});

test('an upload that is no image is refused', async () => {
  // In turn: a type that is not accepted, no data, a trailing line break, and base64 without its
  // prefix.
  const texts = ['data:image/svg+xml;base64,AAAA', 'data:image/png;base64,', `data:image/png;base64,${PNG}\n`, PNG];
  for (const text of texts) expect(await gallery.addFromDataUri(category, text)).toBeNull();
});

test('what the application makes is filed by its stored path, and taken out by the same', () => {
  write('images/made.png');
  expect(gallery.addToCreation('images/made.png')?.category_id).toBe('__sys_creation__');
  expect(addToMatting(join(dataDir, 'images/made.png'))?.category_id).toBe('__sys_matting__');
  expect(gallery.addToCreation('images/missing.png')).toBeNull();
  expect(gallery.addToCreation('')).toBeNull();
  // One item was filed by its relative path and the other by its absolute one, yet the relative
  // path removes both.
  expect(removeByRelativePath('images/made.png')).toBe(2);
  expect(removeByRelativePath('')).toBe(0);
});

test('earlier pictures are filed once, whatever became of some of them', () => {
  write('images/old.png');
  // The row with an empty path is not selected at all, so the total is 2: the existing file is
  // added and the deleted one skipped.
  getDatabase().exec(`
    INSERT INTO image_sessions (id) VALUES ('s');
    INSERT INTO image_generations (id, session_id, result_path)
    VALUES ('1', 's', 'images/old.png'), ('2', 's', 'images/deleted.png'), ('3', 's', '')`);
  expect(backfillCreationGallery()).toEqual({ added: 1, skipped: 1, total: 2 });
  expect(getSetting('gallery_backfill_done')).toBe('1');
  expect(backfillCreationGallery()).toEqual({ added: 0, skipped: 0, total: 0 });
});
