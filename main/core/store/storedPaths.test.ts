import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { localFileUrl } from '#common/localFile';
import { useTemporaryUserData } from '#main/testing/userData';
import { getDatabase } from './database';
import { rebaseStoredPaths } from './storedPaths';

const dataDir = useTemporaryUserData();
const here = (path: string) => join(dataDir, path);

function put(path: string): string {
  mkdirSync(dirname(here(path)), { recursive: true });
  writeFileSync(here(path), '');
  return path;
}

test('paths of the former directory lead to the files in the directory in use, and all others stay', async () => {
  const image = put('images/s/旧 图(1).png');
  const node = put('canvas/p/n_1.png');
  const database = getDatabase();
  const [moved, foreign, lost] = [`/media/images/old/${image}`, '/home/me/images/own.png', '/old/images/lost.png'];
  const addItem = database.prepare(
    "INSERT INTO gallery_items (id, category_id, name, file_path) VALUES (?, '__sys_creation__', '', ?)",
  );
  for (const path of [moved, foreign, lost, 'C:\\Data\\canvas\\p\\n_1.png', here(image)]) addItem.run(path, path);

  const data = {
    image_path: 'canvas/p/n_1.png',
    source: `/old/${node}`,
    folder: '/home/me/canvas',
    image_data: `/9j/${'images/'.repeat(1000)}`,
  };
  database.exec("INSERT INTO canvas_projects (id) VALUES ('p')");
  database
    .prepare("INSERT INTO canvas_nodes (id, project_id, type, data) VALUES ('n', 'p', 'image', ?)")
    .run(JSON.stringify(data));

  const message = (path: string) =>
    `完成 ![图](${localFileUrl({ p: path })})![图](${localFileUrl({ p: path, thumb: true })})，见 ${path}`;
  database.exec(
    "INSERT INTO bots (id, name) VALUES ('b', ''); INSERT INTO conversations (id, bot_id) VALUES ('c', 'b')",
  );
  database
    .prepare("INSERT INTO messages (id, conversation_id, role, content) VALUES ('m', 'c', 'assistant', ?)")
    .run(message(moved));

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
  const stored = database.prepare<[], string>('SELECT data FROM canvas_nodes').pluck().get() ?? '';
  expect(JSON.parse(stored)).toEqual({ ...data, source: here(node) });
  expect(database.prepare('SELECT content FROM messages').pluck().get()).toBe(
    message(here(image)).replace(/见 .*/, `见 ${moved}`),
  );
});
