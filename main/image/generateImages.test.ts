/*
 * Drives whole image runs against a scripted service and compares the answered records, the pushed
 * progress events and the files on disk. A test queues answers in `studio.service.replies`, or
 * takes `studio.service.hold()` to release them by hand, then starts the run through `studio.run`
 * or, for a single picture, `studio.draw`. Where answers are held, the test polls until the
 * requests have arrived before it acts, since the run goes on by itself once it is called.
 * Failures of a picture are looked for in its record, failures of the order in a rejected call.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ImageGenProgressEvent } from '#common/records/imageGeneration';
import { whileOthersWait } from '#main/core/gate';
import { whileDatabaseIsClosed } from '#main/core/store/database';
import { listItemsPaged } from '#main/gallery/items';
import { deleteModelProvider } from '#main/models/modelProviders';
import { drawn, json, PICTURE, raw, SERVICE_KEY } from '#main/testing/imageService';
import { createTestWindow } from '#main/testing/window';
import { getGeneration, listRecentGenerations } from './generations';
import { deleteGeneration } from './removal';
import { useImageStudio } from './testing';
import { awaitGeneration, repeatImageProgress } from './underWay';

const studio = useImageStudio();
/**
 * Reads the pushes anew at each call. After a run the last event is the closing `done`, so
 * `at(-2)` is the outcome of the picture that ended last.
 */
const events = () => studio.window.pushed.map(({ payload }) => payload as ImageGenProgressEvent);
const fileOf = ({ result_path }: { result_path: string }) => readFileSync(join(studio.dataDir, result_path));
/**
 * The text "null" beside the address does not count as picture data: the tests that use this reply
 * expect the address to be downloaded.
 */
const atAddress = () => json({ data: [{ b64_json: 'null', url: `${studio.service.url}/made` }] });

test('one picture fails, the others finish, and each record is written before its event', async () => {
  // The listener looks into the store at the very moment of the push, so `completed: done` proves
  // that the record was written first. Events without a `genId` note the number of records
  // instead.
  const stored: string[] = [];
  studio.window.onPush('imageGen:progress', (event) => {
    if ('genId' in event) stored.push(`${event.type}: ${getGeneration(event.genId)?.status}`);
    else stored.push(`${event.type}: ${listRecentGenerations().length}`);
  });
  studio.service.replies = [drawn, json({ error: '不能画' }, 400), drawn];
  const progressContext = { source: 'chat', conversationId: 'c', requestId: 'r' } as const;
  const records = await studio.run({ batchCount: 3, progressContext });

  expect(stored.slice(0, 4)).toEqual(['start: 3', ...Array(3).fill('generating: generating')]);
  // Sorted, because the three answers may arrive in any order.
  expect(stored.slice(4).sort()).toEqual(['completed: done', 'completed: done', 'done: 3', 'error: error']);
  // Holds in any order too: 0 for the start and the three beginnings, then 1, 2, 3 as pictures
  // end, the failed one included, and 3 again for the closing event.
  expect(events().map(({ completed }) => completed)).toEqual([0, 0, 0, 0, 1, 2, 3, 3]);
  expect(events().slice(1, 4)).toMatchObject(
    records.map(({ id }, index) => ({ index, genId: id, ...progressContext })),
  );
  expect(records).toEqual(listRecentGenerations());
  const done = records.filter(({ status }) => status === 'done');
  expect(done.map(fileOf)).toEqual([PICTURE, PICTURE]);
  expect(done).toMatchObject(done.map(({ id, session_id }) => ({ result_path: `images/${session_id}/${id}.png` })));
  // Two and not three: the failed picture gets no gallery entry.
  expect(listItemsPaged('__sys_creation__', '', 1, 10).total).toBe(2);
});

// 3901 characters are one more than the limit. The other two orders carry names that would lead
// out of a project's folder or into another one.
test.each([
  {
    why: 'a prompt that is too long',
    order: { prompt: '猫'.repeat(3901) },
    error: '生图提示词不能超过 3900 字，当前 3901 字',
  },
  { why: 'a project outside its folder', order: { canvasProjectId: '..' }, error: 'Invalid file name' },
  { why: 'a node with a path', order: { canvasProjectId: 'p', canvasNodeId: 'a\\b' }, error: 'Invalid file name' },
])('refuses $why before anything happens', async ({ order, error }) => {
  await expect(studio.run(order)).rejects.toThrow(error);
  expect([listRecentGenerations(), events(), studio.service.requests]).toEqual([[], [], []]);
});

test('makes at least one picture and at most ten', async () => {
  // 0 counts as not given and becomes 1, -2 is raised to 1 and 25 is cut to 10. The size `auto`
  // ends in the record's error and does not reject the run.
  const runs = await Promise.all([0, -2, 25].map((batchCount) => studio.run({ batchCount, size: 'auto' })));
  expect(runs.map(({ length }) => length)).toEqual([1, 1, 10]);
  expect(runs[0]).toMatchObject([{ error: '尺寸格式非法：auto', raw_request: '' }]);
});

/**
 * One character stands for one byte, so this has to be written as latin1; utf8 would make two
 * bytes of each.
 */
const JPEG_START = '\xff\xd8\xff';

// The extension follows the bytes and not the header: a JPEG announced as `image/exe`, or with no
// header, still becomes `.jpg`.
test.each([
  { header: '', start: JPEG_START, extension: 'jpg', size: 70 },
  { header: 'data:image/exe;base64,', start: JPEG_START, extension: 'jpg', size: 3_000_000 },
  { header: 'data:image/svg+xml;charset=utf-8;base64,', start: '<svg>', extension: 'svg', size: 70 },
])('saves a picture behind "$header" for a canvas node as .$extension', async ({ header, start, extension, size }) => {
  const bytes = Buffer.concat([Buffer.from(start, 'latin1'), randomBytes(size)]);
  // The bytes win over the address, which therefore stays out of the record, and the second entry
  // is ignored: one request brings one picture.
  const data = [
    { b64_json: header + bytes.toString('base64'), url: 'http://unused', revised_prompt: '橘猫' },
    { b64_json: 'QQ' },
  ];
  studio.service.replies = [json({ data })];
  const record = await studio.draw({ canvasProjectId: '项目 1', canvasNodeId: 'n' });
  const result_path = `canvas/项目 1/n_${record.id}.${extension}`;
  expect(record).toMatchObject({ result_path, result_url: '', revised_prompt: '橘猫' });
  expect(fileOf(record).equals(bytes)).toBe(true);
});

test('records the address of a picture before it is downloaded, and begins anew where that breaks off', async () => {
  let known: string | undefined;
  studio.service.replies = [
    atAddress(),
    (response) => {
      // Read while the download is being answered, so the address must have been stored before the
      // file was asked for.
      known = listRecentGenerations()[0]?.result_url;
      // Promises the full length, sends 20 bytes and cuts the connection, so the download breaks
      // off halfway. The next reply brings the whole picture as `text/plain`, and the file still
      // ends in `.png`.
      response.writeHead(200, { 'Content-Length': PICTURE.length });
      response.write(PICTURE.subarray(0, 20), () => response.destroy());
    },
    raw(PICTURE, 'text/plain'),
  ];
  const record = await studio.draw();
  expect([known, record.result_url]).toEqual(Array(2).fill(`${studio.service.url}/made`));
  expect([record.result_path.slice(-4), fileOf(record)]).toEqual(['.png', PICTURE]);
});

test.each([
  { detail: '返回内容为空', replies: [raw('', 'image/png')] },
  { detail: '返回的不是图片', replies: [raw('<html>请登录', 'image/png')] },
  { detail: 'Image download error 503: 忙', replies: Array(2).fill(raw('忙', 'text/plain', 503)) },
])('keeps the address of a download that fails with "$detail"', async ({ detail, replies }) => {
  studio.service.replies = [atAddress(), ...replies];
  const record = await studio.draw();
  // The event carries the address as well, so a page can offer it without reading the record
  // again.
  expect(events().at(-2)).toMatchObject({ type: 'error', result_url: record.result_url });
  expect(record).toMatchObject({
    error: `图片下载失败：${detail}（已保留原 URL，可手动复制访问）`,
    result_url: `${studio.service.url}/made`,
    result_path: '',
    raw_request: '',
  });
});

// An echoed service key is shortened in the record, and a long data URI is summed up. The 'MZ'
// text has 1000 bytes, which make 1336 characters of base64; three quarters of that is 1002,
// padding counted.
test.each([
  { b64_json: `blocked for ${SERVICE_KEY}`, said: 'blocked for sk-01234***mnop' },
  { b64_json: `data:image/exe;base64,${btoa('MZ'.repeat(500))}`, said: '<dataURI image/exe, 1002 bytes, sha256:' },
])('what is no picture is not saved, and its record tells "$said"', async ({ b64_json, said }) => {
  studio.service.replies = [json({ data: [{ b64_json }] })];
  const { error, result_path } = await studio.draw();
  expect([error, result_path]).toEqual([expect.stringContaining(`服务商返回的不是图片：${said}`), '']);
});

test('a picture without bytes, and one that cannot be written, fail with their reasons', async () => {
  // The first two replies lack a picture in different ways, no entry and a header without data,
  // and share one error. The third is for the order that cannot be written.
  studio.service.replies = [json({ data: [null] }), json({ data: [{ b64_json: 'data:image/png;base64,' }] }), drawn];
  const empty = { error: '服务商返回的图片数据为空：缺少 b64_json 或 url', raw_request: '' };
  expect(await studio.run({ batchCount: 2 })).toMatchObject([empty, empty]);
  mkdirSync(join(studio.dataDir, 'canvas'), { recursive: true });
  // A plain file where the project's folder should be, so making the folder fails. That reason
  // lands in the record, and the call still resolves.
  writeFileSync(join(studio.dataDir, 'canvas', 'taken'), '');
  expect((await studio.draw({ canvasProjectId: 'taken' })).error).toContain('EEXIST');
});

test('six pictures are out at a time; those that wait for a service which is deleted meanwhile are never sent', async () => {
  const held = studio.service.hold();
  const running = studio.run({ batchCount: 9 });
  await expect.poll(() => held.length).toBe(6);
  // One answer frees one place, and the seventh request goes out. Two of the nine pictures are
  // still waiting.
  held[0]?.();
  await expect.poll(() => held.length).toBe(7);
  // Has to come before the other answers are released, or the last two pictures would be sent
  // while the service still exists.
  deleteModelProvider(studio.providerId);
  studio.window.close();
  for (const answer of held.slice(1)) answer();
  const missing = `Model provider not found: ${studio.providerId}`;
  // The seven that were sent finish even though their service and the window are gone; the last
  // two find no service when their turn comes.
  expect((await running).map(({ error }) => error)).toEqual([...Array(7).fill(''), missing, missing]);
  expect(studio.service.requests).toHaveLength(7);
});

test('a record that is deleted on the way is left out, and its picture is still kept', async () => {
  const held = studio.service.hold();
  const running = studio.run();
  await expect.poll(() => held.length).toBe(1);
  // Deleted while its answer is held, so the picture arrives for a record that no longer exists.
  // The run answers nothing for it, but the gallery still gains the file.
  await deleteGeneration(listRecentGenerations()[0]?.id ?? '');
  held[0]?.();
  expect(await running).toEqual([]);
  expect(events().at(-2)).toMatchObject({ type: 'completed', generation: undefined });
  expect(listItemsPaged('__sys_creation__', '', 1, 10).total).toBe(1);
});

test('a page that is loaded during a run hears what is still being made, and can wait for a picture', async () => {
  const held = studio.service.hold();
  const running = studio.run({ batchCount: 2, genId: 'named', refImages: ['QQ'], omitRefImages: true });
  await expect.poll(() => held.length).toBe(2);
  held[0]?.();
  await expect.poll(() => events().at(-1)?.type).toBe('completed');

  const next = createTestWindow();
  repeatImageProgress(next);
  // Either picture may have finished first, so the open one is found by its status.
  const [unfinished] = listRecentGenerations().filter(({ status }) => status === 'generating');
  const beginning = events().find((event) => event.type === 'generating' && event.genId === unfinished?.id);
  // The new page gets the earlier `generating` event again, with only `completed` brought up to
  // date from 0 to 1. Nothing is repeated for the finished picture.
  expect(next.pushed).toEqual([{ event: 'imageGen:progress', payload: { ...beginning, completed: 1 } }]);

  // Asked before the answer is released, so the call really waits. The record it brings holds the
  // references although the run was told to omit them.
  const awaited = awaitGeneration(unfinished?.id ?? '');
  held[1]?.();
  expect(await awaited).toMatchObject({ id: unfinished?.id, status: 'done', ref_images: ['QQ'] });
  expect((await running)[0]?.id).toBe('named');
  expect(await awaitGeneration('unknown')).toBeNull();
  repeatImageProgress(next);
  // Still the one push from before: after the run there is nothing to repeat.
  expect(next.pushed).toHaveLength(1);
});

test('a move does not wait for a service, and a picture that arrives during it is saved afterwards', async () => {
  const held = studio.service.hold();
  const running = studio.draw({ canvasProjectId: 'moved' });
  await expect.poll(() => held.length).toBe(1);
  await whileOthersWait(() =>
    whileDatabaseIsClosed(async () => {
      // The answer comes in while the database is closed. If saving did not wait for the gate, the
      // project's folder would appear within the exchanges below.
      held[0]?.();
      studio.service.otherwise = drawn; // a few more exchanges, by the end of which that answer has been read
      for (let round = 0; round < 5; round++) await (await fetch(studio.service.url)).text();
      expect(existsSync(join(studio.dataDir, 'canvas', 'moved'))).toBe(false);
    }),
  );
  expect(fileOf(await running)).toEqual(PICTURE);
});
