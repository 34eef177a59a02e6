/*
 * Tries the knowledge operations on real files in a temporary folder: paging, syncing, unbinding
 * and deleting. Before each test the remaining categories are deleted, then a new category and a
 * new root folder are made, which the tests and helpers share. Files come from file(), while
 * addDocument enters a document without a sync, with chunks where the test needs them. What is
 * left is then read from the list of documents and from the row counts of the chunks.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { createBot, getBot } from '#main/records/bots';
import { addDocument, countChunkRows } from '#main/testing/knowledge';
import { useTemporaryUserData } from '#main/testing/userData';
import { knowledgeOperations as knowledge } from '../operations';

const userData = useTemporaryUserData();
const NOTHING = { added: 0, removed: 0, modified: 0 };
const chunk = { content: '文字', vector: [1] };
let category: string;
let root: string;

beforeEach(async () => {
  for (const { id } of knowledge.listCategories()) await knowledge.deleteCategory(id);
  category = knowledge.createCategory({ name: '手册' }).id;
  root = mkdtempSync(join(userData, '资料 '));
});

/** Last changed long ago */
function file(name: string): string {
  const path = join(root, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, name);
  utimesSync(path, 1, 1);
  return path;
}
/**
 * Newest first, as the list gives them, and with the root cut off, since its name differs in each
 * test.
 */
const names = () => knowledge.list(category).map(({ name }) => name.replace(root, ''));

test('a change keeps the fields that it leaves out, and unknown ids change nothing', async () => {
  expect(knowledge.updateCategory(category, { description: '说明' })).toMatchObject({ name: '手册' });
  expect(knowledge.updateCategory(category, { name: '' })).toMatchObject({ name: '', description: '说明' });
  addDocument(category, 'a');
  // The undefined id is the dangerous one: were it read as "no category given", a sync or deletion
  // would reach all documents. That "a" is still there at the end rules this out.
  for (const id of ['gone', undefined as unknown as string]) {
    expect([knowledge.updateCategory(id, {}), knowledge.bindFolder(id, root)]).toEqual([null, null]);
    expect([await knowledge.unbindFolder(id, root), await knowledge.sync(id)]).toEqual([null, NOTHING]);
    expect([await knowledge.deleteCategory(id), await knowledge.delete(id)]).toEqual([false, false]);
  }
  expect(names()).toEqual(['a']);
});

test('pages of documents go from the newest to the oldest', () => {
  for (const name of 'abc') addDocument(category, name);
  // Three documents in pages of two: "cb", then "a", then nothing, while the total stays 3 even
  // past the end.
  const pages = [1, 2, 3].map((page) => knowledge.listPaged(category, page, 2));
  expect(pages.map(({ items, total }) => [items.map(({ name }) => name).join(''), total])).toEqual([
    ['cb', 3],
    ['a', 3],
    ['', 3],
  ]);
  expect(pages[0]?.items[0]).not.toHaveProperty('file_mtime');
});

test('each supported file comes in once, however folders and syncs overlap', async () => {
  // Three of these seven come in: a.PDF, .b.md and d.csv. The others have no extension, an
  // unsupported one, or the prefix of a lock file.
  for (const name of ['a.PDF', '.b.md', '.md', 'README', 'c.xlsx', '子/d.csv', '~$报告.docx']) file(name);
  symlinkSync(join(root, 'a.PDF'), join(root, 'link.pdf'));
  // Followed, this link would lead the scan back into the root again and again.
  symlinkSync(root, join(root, 'loop'));
  // The byte 0xff occurs in no UTF-8 text. The listed name therefore leads to no file, and the
  // scan must leave it out.
  if (process.platform === 'linux')
    writeFileSync(Buffer.from([...Buffer.from(`${root}/`), 0xff, ...Buffer.from('.md')]), '');
  // Four bindings make three entries: the repeated root is dropped, but with a slash at its end it
  // is another text. The scans overlap all the same.
  for (const folder of [root, root, `${root}/`, join(root, '子')]) knowledge.bindFolder(category, folder);
  expect(knowledge.getCategory(category)?.watch_paths).toHaveLength(3);
  const results = await Promise.all([knowledge.sync(category), knowledge.sync(category)]);
  expect(results).toEqual([{ ...NOTHING, added: 3 }, NOTHING]);
  expect(
    knowledge
      .list(category)
      .map(({ name, file_type }) => `${name} ${file_type}`)
      .sort(),
  ).toEqual(['.b.md md', 'a.PDF pdf', 'd.csv csv']);
});

test('a sync takes only what the system calls gone, and resets what has changed', async () => {
  knowledge.bindFolder(category, root);
  // The .xlsx file is of no type that a scan would list. Its document must stay nevertheless,
  // because the file is on the disk.
  for (const name of ['gone/a.md', 'unreadable/b.md', 'by-hand.xlsx', 'changed.md'])
    addDocument(category, file(name), [chunk]);
  for (const folder of ['gone', 'unreadable']) rmSync(join(root, folder), { recursive: true });
  // A link to itself fails with ELOOP, which lookAtFile answers with "unknown" and not with
  // "gone".
  symlinkSync('unreadable', join(root, 'unreadable')); // fails for every user, with another error than "not there"
  utimesSync(join(root, 'changed.md'), new Date(), new Date(Date.now() + 60_000));

  expect(await knowledge.sync(category)).toEqual({ added: 0, removed: 1, modified: 1 });
  expect(knowledge.list(category).map(({ status, chunk_count }) => `${status} ${chunk_count}`)).toEqual([
    'pending 0',
    'ready 1',
    'ready 1',
  ]);
  // Four documents had one chunk each. The removed one and the reset one have lost theirs, in both
  // counts.
  expect(countChunkRows()).toEqual([2, 2]);
  expect(await knowledge.sync(category)).toEqual(NOTHING);
});

test('documents stay while their bound folder, or else their own, is missing, until it is unbound', async () => {
  const [bound, other] = [join(root, '硬盘'), join(root, '文档')];
  for (const name of ['硬盘/子/1.md', '硬盘/2.md', '文档/3.md']) addDocument(category, file(name), [chunk]);
  knowledge.bindFolder(category, bound);
  for (const folder of [bound, other]) renameSync(folder, `${folder} absent`);
  expect(await knowledge.sync(category)).toEqual(NOTHING);
  addDocument(category, 'D:\\资料\\of another system.md');
  expect(await knowledge.sync(category)).toEqual(NOTHING);

  // The folder is back but empty, so 3.md now counts as deleted. The two under the bound folder
  // stay, as that is still missing.
  mkdirSync(other);
  expect(await knowledge.sync(category)).toEqual({ ...NOTHING, removed: 1 });
  await knowledge.unbindFolder(category, bound);
  expect(names()).toEqual(['D:\\资料\\of another system.md']);
});

test('unbinding takes what lies under the folder, and no neighbour whose name is alike', async () => {
  // In an SQL LIKE pattern "_" matches any character and would take axb too; a bare prefix without
  // the separator would take a_b2.
  for (const name of ['a_b/1.md', 'a_b/sub/2.md', 'axb/3.md', 'a_b2/4.md']) addDocument(category, file(name), [chunk]);
  knowledge.bindFolder(category, `${root}/a_b/`);
  expect(await knowledge.unbindFolder(category, `${root}/a_b/`)).toMatchObject({ watch_paths: [] });
  expect(names()).toEqual(['/a_b2/4.md', '/axb/3.md']);
  expect(countChunkRows()).toEqual([2, 2]);
});

test('a folder that is unbound while it is scanned brings nothing in', async () => {
  file('a.md');
  knowledge.bindFolder(category, root);
  const synced = knowledge.sync(category);
  for (let turn = 0; turn < 20; turn++) await Promise.resolve(); // the scan has begun, and no answer of the disk is in
  await knowledge.unbindFolder(category, root);
  // The scan may well find a.md, but by then the folder is no longer bound, so it must not be
  // added.
  expect([await synced, names()]).toEqual([NOTHING, []]);
});

test('a deleted category leaves no chunk, no text and no agent that names it', async () => {
  const other = knowledge.createCategory({ name: '其他' }).id;
  addDocument(other, 'stays', [chunk]);
  // At 150 rows a step, 1000 chunks take seven steps, which leaves time for another document to
  // arrive before the deletion is done.
  addDocument(category, 'long', Array(1000).fill(chunk));
  const bot = createBot({ name: '助手', kb_category_ids: [category, other] });
  const deleted = knowledge.deleteCategory(category);
  addDocument(category, 'comes meanwhile', [chunk]);
  expect(await deleted).toBe(true);
  expect(countChunkRows()).toEqual([1, 1]);
  // Comparing the whole record shows that only the one id went, and that the rest of the agent is
  // untouched.
  expect(getBot(bot.id)).toEqual({ ...bot, kb_category_ids: [other] });
});
