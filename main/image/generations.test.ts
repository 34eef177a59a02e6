/*
 * Checks what becomes of image records, their files and their gallery entries when they are
 * searched, edited or deleted through `imageGenOperations`. Records come in two ways: from studio
 * runs with queued replies where a real file is needed, and from plain SQL where a test needs
 * dates, states or paths that a run would not give. Most checks then set the database against the
 * disk, since a record and its picture have to change together.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { ImageGeneration } from '#common/records/imageGeneration';
import { canvasOperations as canvas } from '#main/canvas/operations';
import { getDatabase } from '#main/core/store/database';
import { listItemsPaged } from '#main/gallery/items';
import { drawn, json, PICTURE } from '#main/testing/imageService';
import { emptyInlineResults } from './inlineResults';
import { imageGenOperations as images } from './operations';
import { useImageStudio } from './testing';

const studio = useImageStudio();
const galleryCount = () => listItemsPaged(null, '', 1, 10).total;

test('finds finished records by page, text and time, without their references', () => {
  const session = images.createSession();
  const insert = getDatabase().prepare(
    `INSERT INTO image_generations (id, session_id, prompt, status, created_at, ref_images) VALUES (?, ?, ?, ?, ?, '["QQ"]')`,
  );
  // Id, prompt, status and day of January, split at the spaces, so a prompt cannot hold one. `a`
  // and `d` share a day, which leaves their order to the order of insertion.
  for (const row of [
    'a Cat done 02',
    'b 狗 done 01',
    'c cat error 03',
    "d cat's done 02",
    'e 狗 done 04',
    'f 狗 pending 05',
  ]) {
    const [id, prompt, status, day] = row.split(' ');
    insert.run(id, session.id, prompt, status, `2026-01-${day}T00:00:00.000Z`);
  }
  const ids = (records: { id: string }[]) => records.map(({ id }) => id).join('');
  const found = (...question: Parameters<typeof images.listAllGenerations>) => {
    const { items, total } = images.listAllGenerations(...question);
    return `${ids(items)} of ${total}`;
  };
  // Newest first: `e` of the 4th, `d` and `a` of the 2nd with the later insert ahead, then `b`.
  // The failed `c` and the pending `f` are not counted, and a page past the end is empty but keeps
  // the total.
  expect([found(1, 2), found(2, 2), found(3, 2)]).toEqual(['ed of 4', 'ab of 4', ' of 4']);
  // The search ignores the case of "Cat", and an apostrophe is plain text to it.
  expect([found(1, 9, 'cat'), found(1, 9, "t's")]).toEqual(['da of 2', 'd of 1']);
  // Both records lie exactly on the start date, so the bounds are inclusive.
  expect(found(1, 9, '', '2026-01-02T00:00:00.000Z', '2026-01-03T00:00:00.000Z')).toBe('da of 2');
  expect(images.listAllGenerations(1, 1).items[0]).not.toHaveProperty('ref_images');
  expect(images.getGeneration('e')?.ref_images).toEqual(['QQ']);
  // The three newest are `f`, `e` and `c`, answered oldest first. Both lists include failed and
  // pending records.
  expect([ids(images.listRecentGenerations(3)), ids(images.listGenerations(session.id))]).toEqual(['cef', 'badcef']);
});

test('runs share one default session, and a change of a session keeps what it does not name', async () => {
  // Started together on purpose: both runs need the default session, and only one may be made.
  await Promise.all([studio.run({ size: '' }), studio.run({ size: '' })]);
  expect(images.listSessions()).toMatchObject([{ title: 'default' }]);
  const { id } = images.createSession({ title: '', model_provider_id: studio.providerId });
  // `null` counts as not named here, so the provider stays while the model changes.
  const changed = images.updateSession(id, { model_provider_id: null, model_id: 'flux' });
  expect(changed).toMatchObject({ title: 'New Image', model_provider_id: studio.providerId, model_id: 'flux' });
  const record = await studio.draw({ sessionId: id, size: '' });
  // Evaluated from left to right: the session goes first and takes its record along, after which a
  // change finds nothing to change.
  expect([images.deleteSession(id), images.getGeneration(record.id), images.updateSession(id, {})]).toEqual([
    true,
    null,
    null,
  ]);
});

test('deleting takes files and gallery entries along, and the failed ones go at once', async () => {
  // Two pictures for the first run; the two empty answers make the second run fail.
  studio.service.replies = [drawn, drawn, json({}), json({})];
  const [first, second] = await studio.run({ batchCount: 2 });
  await studio.run({ batchCount: 2 });
  expect([images.countFailedGenerations(), await images.clearFailedGenerations()]).toEqual([2, { deleted: 2 }]);
  // 61 ids are given and one of them exists. The answer counts the records that went, not the ids.
  expect(await images.deleteGenerations([first?.id ?? '', ...Array.from({ length: 60 }, String)])).toBe(1);
  expect([first, second].map((record) => existsSync(images.getAbsolutePath(record?.result_path ?? '')))).toEqual([
    false,
    true,
  ]);
  expect([images.listRecentGenerations(), galleryCount()]).toEqual([[second], 1]);
});

test('a record takes nothing along but a picture of its own: no file from elsewhere, and none that a card shows', async () => {
  // Lies beside the data folder, yet its path begins with the same characters, so comparing the
  // beginnings of paths would not tell that it is outside.
  const outside = `${studio.dataDir}-b.docx`;
  const { id: project } = canvas.createProject({});
  // A canvas card shows this file, so it has to outlive the record that also names it.
  const shown = `canvas/${project}/deleted_1.png`;
  const place = { type: 'imageResult', position_x: 0, position_y: 0 };
  canvas.createNode(project, { ...place, data: { result_path: shown } });
  const [own, ...others] = ['images/own.png', shown, 'notes_edited.txt', 'backups/backup-records.json', outside];
  for (const path of [own, ...others]) {
    mkdirSync(dirname(images.getAbsolutePath(path)), { recursive: true });
    writeFileSync(images.getAbsolutePath(path), '');
  }
  const { id } = images.createSession();
  const insert = getDatabase().prepare(
    "INSERT INTO image_generations (id, session_id, result_path, status) VALUES (?, ?, ?, 'error')",
  );
  // The same two files reached through `..`: the place a path leads to must decide, not how it is
  // spelt.
  const spellings = [`../${basename(outside)}`, 'images/../backups/backup-records.json'];
  for (const path of [own, ...others, ...spellings]) insert.run(path, id, path);
  // Five paths and two spellings make seven records. They all go, while only `own` loses its file.
  expect(await images.clearFailedGenerations()).toEqual({ deleted: 7 });
  expect([own, ...others].filter((path) => existsSync(images.getAbsolutePath(path)))).toEqual(others);
  // Outside the data folder, so the test removes it itself.
  rmSync(outside);
});

test('the last edit takes the place of the picture and of earlier edits; the first file stays', async () => {
  studio.service.replies = [drawn];
  const { id, result_path } = await studio.draw();
  const folder = dirname(join(studio.dataDir, result_path));
  // Two GIFs, then a JPEG. The second edit has the file name of the first and overwrites it; the
  // third has another extension, so the GIF must be removed.
  const edits = ['GIF89a one', 'GIF89a two', '\xff\xd8\xff three'].map(btoa);
  // Called together but saved in turn, in the order of the calls, which makes the JPEG the last
  // edit.
  const saved = await Promise.all(edits.map((edit) => images.saveEditedImage(id, edit)));
  await expect(images.saveEditedImage(id, 'data:image/jpeg;base64,')).rejects.toThrow('图片数据为空');
  await expect(images.saveEditedImage('gone', 'QQ')).rejects.toThrow('Generation not found: gone');
  expect(saved[2]).toEqual(images.getGeneration(id));
  expect(readFileSync(join(studio.dataDir, saved[2]?.result_path ?? ''), 'latin1')).toBe('\xff\xd8\xff three');
  // The generated file and the last edit are left, with one gallery entry for the two.
  expect([readdirSync(folder).sort(), galleryCount()]).toEqual([[`${id}.png`, `${id}_edited.jpg`], 1]);
});

test('an edited picture from the computer becomes a creation', async () => {
  // Only the file name of the Windows path goes into the prompt.
  const record = await images.saveLocalEdited('C:\\照片\\cat.jpg', btoa('GIF89a edit'));
  expect(images.listAllGenerations(1, 9).items).toMatchObject([{ id: record.id, prompt: '本地编辑：cat.jpg' }]);
  expect(readFileSync(join(studio.dataDir, record.result_path), 'utf8')).toBe('GIF89a edit');
});

test('a picture that was stored as its own address becomes a file, unless the record has one', async () => {
  studio.service.replies = [drawn, drawn, json({})];
  const [lost, kept] = await studio.run({ batchCount: 2 });
  const failed = await studio.draw();
  // Now the three records differ: `lost` names a file that is missing, `kept` has its file, and
  // `failed` never had one.
  rmSync(join(studio.dataDir, lost?.result_path ?? ''));
  const address = `data:image/png;base64,${PICTURE.toString('base64')}`;
  // Gives the same inline picture to every record, so what differs afterwards comes from their
  // files alone.
  getDatabase().prepare('UPDATE image_generations SET result_url = ?').run(address);
  await emptyInlineResults();
  for (const { id } of [lost, kept, failed] as ImageGeneration[]) {
    const record = images.getGeneration(id);
    expect(record).toMatchObject({ status: 'done', error: '', result_url: '' });
    expect(readFileSync(join(studio.dataDir, record?.result_path ?? ''))).toEqual(PICTURE);
  }
  // The whole record is as it was, path included: the inline copy was dropped and not written over
  // the existing file.
  expect(images.getGeneration(kept?.id ?? '')).toEqual(kept);
});
