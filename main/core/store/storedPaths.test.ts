/*
 * Checks which stored paths `rebaseStoredPaths` leads to the data directory in use and which it
 * leaves alone. Each test puts files on the disk, writes rows with former paths straight into the
 * tables, runs the function once and reads the rows back.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { localFileUrl } from '#common/localFile';
import { useTemporaryUserData } from '#main/testing/userData';
import { getDatabase } from './database';
import { rebaseStoredPaths } from './storedPaths';

const dataDir = useTemporaryUserData();
const here = (path: string) => join(dataDir, path);

/**
 * Makes an empty file, which is enough for it to be found, and returns the relative path for use
 * in a row.
 */
function put(path: string): string {
  mkdirSync(dirname(here(path)), { recursive: true });
  writeFileSync(here(path), '');
  return path;
}

/**
 * A string is stored as it is, so that a test can choose the exact text. The project may exist
 * already, and former nodes go, so `storedNode` finds just this one.
 */
function addNode(data: object | string) {
  const text = typeof data === 'string' ? data : JSON.stringify(data);
  const database = getDatabase();
  database.exec("INSERT OR IGNORE INTO canvas_projects (id) VALUES ('p')");
  database.exec('DELETE FROM canvas_nodes');
  database.prepare("INSERT INTO canvas_nodes (id, project_id, type, data) VALUES ('n', 'p', 'any', ?)").run(text);
}
const storedNode = () => getDatabase().prepare<[], string>('SELECT data FROM canvas_nodes').pluck().get() ?? '';

test('paths of the former directory lead to the files in the directory in use, and all others stay', async () => {
  const image = put('images/s/旧 图(1).png');
  const node = put('canvas/p/n_1.png');
  const database = getDatabase();
  // The first path has `images/` twice, and only what follows from the second one names a file
  // here. The other two also contain `images/`, but no such file exists here, so they must stay.
  const [moved, foreign, lost] = [`/media/images/old/${image}`, '/home/me/images/own.png', '/old/images/lost.png'];
  const addItem = database.prepare(
    "INSERT INTO gallery_items (id, category_id, name, file_path) VALUES (?, '__sys_creation__', '', ?)",
  );
  for (const path of [moved, foreign, lost, 'C:\\Data\\canvas\\p\\n_1.png', here(image)]) addItem.run(path, path);

  // Only `result_path` may change. `image_path` is relative already, `ref_path` ends in the name
  // of a folder that does exist here, and `image_data` is no path, though its 7,004 characters are
  // full of `images/`.
  const data = {
    image_path: 'canvas/p/n_1.png',
    result_path: `/old/${node}`,
    ref_path: '/home/me/canvas',
    image_data: `/9j/${'images/'.repeat(1000)}`,
  };
  addNode(data);

  // A closing parenthesis would end the address in Markdown, and the file name contains `(1)`.
  const inMarkdown = (address: string) => address.replaceAll('(', '%28').replaceAll(')', '%29');
  const message = (path: string) =>
    `完成 ![图](${inMarkdown(localFileUrl({ p: path }))})![图](${localFileUrl({ p: path, thumb: true })})，见 ${path}`;
  database.exec(
    "INSERT INTO bots (id, name) VALUES ('b', ''); INSERT INTO conversations (id, bot_id) VALUES ('c', 'b')",
  );
  database
    .prepare("INSERT INTO messages (id, conversation_id, role, content) VALUES ('m', 'c', 'assistant', ?)")
    .run(message(moved));

  // The list mixes image data with an address, and only the address may change.
  const references = (path: string) => JSON.stringify([data.image_data, localFileUrl({ p: path })]);
  database.exec("INSERT INTO image_sessions (id) VALUES ('s')");
  database
    .prepare("INSERT INTO image_generations (id, session_id, ref_images) VALUES ('g', 's', ?)")
    .run(references(moved));

  await rebaseStoredPaths();

  expect(database.prepare('SELECT ref_images FROM image_generations').pluck().get()).toBe(references(here(image)));
  expect(database.prepare('SELECT file_path FROM gallery_items ORDER BY rowid').pluck().all()).toEqual([
    here(image),
    foreign,
    lost,
    here(node),
    here(image),
  ]);
  expect(JSON.parse(storedNode())).toEqual({ ...data, result_path: here(node) });
  // Both picture addresses lead to the new place, while the path mentioned in the sentence keeps
  // its former text.
  expect(database.prepare('SELECT content FROM messages').pluck().get()).toBe(
    message(here(image)).replace(/见 .*/, `见 ${moved}`),
  );
});

test("a Windows store's videos and documents are found on every system, and what somebody typed stays", async () => {
  // The `prompt` names a file that does exist here and still stays: the field decides, not only
  // the file.
  const kept = {
    text: 'videos\\x.mp4',
    prompt: `C:\\Data\\${put('images/typed.png').replace('/', '\\')}`,
    image_path: `/images/${'长/'.repeat(2000)}a.png`, // longer than any disk takes
  };
  // Neither file is made here: a relative path only has its separators turned, also within nested
  // lists.
  addNode({ ...kept, result_path: 'canvas\\p\\x.mp4', frames: [{ path: 'canvas\\p\\f.png' }] });
  const database = getDatabase();
  database.exec("INSERT INTO video_generations (id, local_path) VALUES ('v', 'videos\\x.mp4')");
  const report = put('workspaces/c/报告.md');
  // The doubled escapes leave two backslashes in the JSON text of `watch_paths`, which stand for
  // one in the path.
  database.exec(`
    INSERT INTO kb_categories (id, name, watch_paths) VALUES ('k', '', '["D:\\\\Data\\\\workspaces","E:\\\\images"]');
    INSERT INTO knowledge_bases (id, category_id, name, file_path) VALUES ('d', 'k', '', 'D:\\Data\\workspaces\\c\\报告.md')`);
  await rebaseStoredPaths();
  expect(JSON.parse(storedNode())).toEqual({
    ...kept,
    result_path: 'canvas/p/x.mp4',
    frames: [{ path: 'canvas/p/f.png' }],
  });
  expect(database.prepare('SELECT local_path FROM video_generations').pluck().get()).toBe('videos/x.mp4');
  expect(database.prepare('SELECT file_path FROM knowledge_bases').pluck().get()).toBe(here(report));
  const folders = database.prepare('SELECT watch_paths FROM kb_categories').pluck().get();
  // `E:\images` stays although a folder `images` exists here.
  expect(folders).toBe(JSON.stringify([here('workspaces'), 'E:\\images']));
});

test('a file that a restore has kept under another name is found there', async () => {
  const picture = put('workspaces/c/为什么？.png');
  const database = getDatabase();
  database.exec("INSERT INTO matting_tasks (id, result_path) VALUES ('m', '/Users/me/workspaces/c/为什么?.png')");
  // Windows allows no `?` in file names, so the restored file bears the full-width `？` while the
  // row still has the plain one.
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  onTestFinished(() => void vi.restoreAllMocks());
  await rebaseStoredPaths();
  expect(database.prepare('SELECT result_path FROM matting_tasks').pluck().get()).toBe(here(picture));
});

test('no stored value fails a restore, not even one that is nested beyond the stack', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // This is valid JSON, 4,000 lists deep, so its depth is the difficulty and not its syntax.
  const value = '['.repeat(4000) + ']'.repeat(4000);
  addNode(value);
  await rebaseStoredPaths();
  expect(storedNode()).toBe(value);
});
