/*
 * Tests the serving of stored files and of their thumbnails through real requests to a local
 * server, with files written into a temporary data directory. `get` turns its record into the
 * query, by which a test chooses a relative path, an absolute one or the thumbnail. Thumbnails are
 * made by calling `preloadThumbnails` directly and then fetched through the same server. The tests
 * share the directory and its thumbnail cache: the first thumbnail test counts the cached files,
 * so no test before it may leave one there.
 */
import { mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { startServer } from '#main/testing/httpServer';
import { plainPicture } from '#main/testing/pictures';
import { useTemporaryUserData } from '#main/testing/userData';
import { serveStoredFile } from './storedFile';
import { preloadThumbnails } from './thumbnails';

const dataDir = useTemporaryUserData();
/**
 * The bytes repeat every 251 places, not every 256, so a slice that starts a few bytes or a round
 * block too far differs from the wanted one. Byte 500, for example, is 249.
 */
const thousand = Buffer.from(Array.from({ length: 1000 }, (_, index) => index % 251));
const server = await startServer((request, response) => {
  void serveStoredFile(request, response, new URL(request.url ?? '', 'http://localhost').searchParams);
});

beforeAll(() => {
  writeFileSync(join(dataDir, 'video.mp4'), thousand);
  writeFileSync(join(dataDir, 'empty.bin'), '');
  // A directory with the name of a picture: it exists, but cannot be read as a file.
  mkdirSync(join(dataDir, 'folder.png'));
});
afterAll(server.stop);

function get(query: Record<string, string>, init?: RequestInit) {
  return fetch(`${server.url}/file?${new URLSearchParams(query)}`, init);
}

async function sizeOf(answer: Response) {
  const { width, height, format } = await sharp(await answer.arrayBuffer()).metadata();
  return { width, height, format };
}

describe('a stored file', () => {
  // Both ends are included: the last 500 of 1000 bytes are 500 to 999. An end beyond the file, or
  // a suffix longer than it, is cut to what there is. An empty suffix, a reversed range and
  // several ranges at once are passed over, and the whole file comes with 200.
  test.each([
    { range: 'bytes=0-', status: 206, from: 0, to: 999 },
    { range: 'bytes=100-199', status: 206, from: 100, to: 199 },
    { range: 'bytes=0-5000', status: 206, from: 0, to: 999 },
    { range: 'bytes=-500', status: 206, from: 500, to: 999 },
    { range: 'bytes=-5000', status: 206, from: 0, to: 999 },
    { range: 'bytes=-0', status: 200, from: 0, to: 999 },
    { range: 'bytes=500-100', status: 200, from: 0, to: 999 },
    { range: 'bytes=0-1,5-6', status: 200, from: 0, to: 999 },
  ])('answers the range $range with $status', async ({ range, status, from, to }) => {
    const answer = await get({ rel: 'video.mp4' }, { headers: { range } });
    expect(answer.status).toBe(status);
    expect(answer.headers.get('content-type')).toBe('video/mp4');
    expect(answer.headers.get('content-range')).toBe(status === 206 ? `bytes ${from}-${to}/1000` : null);
    // The end of `subarray` is excluded while `to` is included, hence the one more.
    expect(Buffer.from(await answer.arrayBuffer()).equals(thousand.subarray(from, to + 1))).toBe(true);
  });

  // An open range is cut to 524288 bytes when a video element asks: from 100 the last byte is 100
  // + 524288 - 1 = 524387, and from 900000 the end of the file comes first. A range that names its
  // end is given in full, though 800000 bytes are more than that. A script's fetch, which browsers
  // mark as "empty", gets all the rest.
  test.each([
    { asker: 'video', range: 'bytes=100-', sent: '100-524387' },
    { asker: 'video', range: 'bytes=900000-', sent: '900000-999999' },
    { asker: 'video', range: 'bytes=0-799999', sent: '0-799999' },
    { asker: 'empty', range: 'bytes=100-', sent: '100-999999' },
  ])('gives $sent for the range $range of "$asker"', async ({ asker, range, sent }) => {
    writeFileSync(join(dataDir, 'long.mp4'), Buffer.alloc(1_000_000));
    const answer = await get({ rel: 'long.mp4' }, { method: 'HEAD', headers: { range, 'sec-fetch-dest': asker } });
    expect([answer.status, answer.headers.get('content-range')]).toEqual([206, `bytes ${sent}/1000000`]);
  });

  test('is found by its relative path first, then by its absolute one', async () => {
    const path = join(dataDir, 'video.mp4');
    // An empty `rel` counts as none, so `p` decides. One that names a missing file still wins:
    // there is no second try with `p`.
    expect((await get({ rel: '', p: path })).status).toBe(200);
    expect((await get({ rel: 'missing', p: path })).status).toBe(404);
    const head = await get({ p: path }, { method: 'HEAD' });
    expect(head.headers.get('content-length')).toBe('1000');
  });

  test('cannot do anything when it is opened as a page', async () => {
    writeFileSync(join(dataDir, 'page.svg'), '<svg xmlns="http://www.w3.org/2000/svg"><script>alert(1)</script></svg>');
    const { headers } = await get({ rel: 'page.svg' });
    expect(headers.get('content-security-policy')).toBe("sandbox; default-src 'none'");
    expect(headers.get('x-content-type-options')).toBe('nosniff');
  });

  test('is sent again only when it has changed', async () => {
    const path = join(dataDir, 'note.txt');
    writeFileSync(path, 'one');
    const first = await get({ p: path });
    const headers = { 'if-none-match': first.headers.get('etag') ?? '' };
    expect((await get({ p: path }, { headers })).status).toBe(304);
    writeFileSync(path, 'two');
    // Both texts have three bytes and may be written within the same tick of the clock, so size
    // and time might not tell them apart. Five seconds ahead, the time surely differs.
    utimesSync(path, new Date(), new Date(Date.now() + 5000));
    expect(await (await get({ p: path }, { headers })).text()).toBe('two');
  });

  test('that is missing, empty or a folder is answered all the same', async () => {
    vi.spyOn(console, 'error').mockReturnValueOnce();
    const answers = await Promise.all([
      get({}),
      get({ rel: 'missing.png' }),
      get({ rel: 'missing.png', thumb: '1' }),
      get({ rel: 'empty.bin' }, { headers: { range: 'bytes=0-' } }),
      get({ rel: 'folder.png' }),
    ]);
    const texts = await Promise.all(answers.map(async (answer) => `${answer.status} ${await answer.text()}`));
    // The answers keep the order of the requests. A range of an empty file cannot be met, so it
    // gets 200 and an empty body; the folder is an error rather than missing.
    expect(texts).toEqual(['404 Not found', '404 Not found', '404 Not found', '200 ', '500 Error']);
  });
});

describe('a thumbnail', () => {
  test('follows the placeholder, upright and on white, and again when the picture has changed', async () => {
    const path = join(dataDir, 'photo.png');
    const transparent = { r: 0, g: 0, b: 0, alpha: 0 };
    // Orientation 6 means a quarter turn: stored as 800 by 400, the picture is seen as 400 by 800,
    // which the thumbnail scales to 180 by 360.
    await plainPicture(800, 400, transparent, 4).withMetadata({ orientation: 6 }).png().toFile(path);

    const early = await get({ p: path, thumb: '1' });
    expect(early.headers.get('content-type')).toBe('image/svg+xml');
    // Were the placeholder kept by the browser, it would go on showing after the thumbnail is
    // ready.
    expect(early.headers.get('cache-control')).toBe('no-store');

    // The page names the same file by its relative path.
    expect(await preloadThumbnails(['photo.png', path, ''])).toEqual({ ready: 1, queued: 1, failed: 0 });
    const thumbnail = await get({ rel: 'photo.png', thumb: '1', v: '2' });
    const bytes = await thumbnail.arrayBuffer();
    expect(await sharp(bytes).metadata()).toMatchObject({ width: 180, height: 360, format: 'jpeg' });
    // JPEG has no transparency, and the invisible pixels are black underneath. A minimum of 255 in
    // each channel shows that white was laid below them.
    expect((await sharp(bytes).stats()).channels.map(({ min }) => min)).toEqual([255, 255, 255]);

    const [cached = ''] = readdirSync(join(dataDir, '.thumb-cache'));
    // An empty cache file, such as a write broken off may leave, must not keep the thumbnail from
    // being ready.
    writeFileSync(join(dataDir, '.thumb-cache', cached), '');
    expect(await preloadThumbnails([path])).toEqual({ ready: 1, queued: 1, failed: 0 });

    await plainPicture(40, 30, 'red').toFile(path);
    utimesSync(path, new Date(), new Date(Date.now() + 5000));
    expect(await preloadThumbnails([path])).toEqual({ ready: 1, queued: 1, failed: 0 });
    // Smaller than a thumbnail may be, the new picture keeps its size instead of being enlarged.
    expect(await sizeOf(await get({ p: path, thumb: '1' }))).toEqual({ width: 40, height: 30, format: 'jpeg' });
    // One for each of the two states of the picture; the emptied file has not led to a third.
    expect(readdirSync(join(dataDir, '.thumb-cache'))).toHaveLength(2);
  });

  test('is made of every kind of picture, and of nothing else', async () => {
    const picture = plainPicture(20, 10, 'red');
    const names = ['a.jpg', 'a.webp', 'a.gif', 'a.svg', 'a.bmp'];
    // The ending of the name chooses the format. Each file gets a clone, so the three outputs do
    // not share one pipeline.
    await Promise.all(names.slice(0, 3).map((name) => picture.clone().toFile(join(dataDir, name))));
    writeFileSync(join(dataDir, 'a.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="20" height="10"/>');
    // Sharp writes no BMP, so one is put together by hand: 54 bytes of headers, then 10 rows of 20
    // pixels with 3 bytes each. A row's 60 bytes are a multiple of four, as the format demands,
    // and need no padding. The numbers below are the start of the pixels, the size of the second
    // header, width, height and bits per pixel; the pixels stay zero.
    const bmp = Buffer.alloc(54 + 60 * 10);
    bmp.write('BM');
    for (const [at, value] of [
      [10, 54],
      [14, 40],
      [18, 20],
      [22, 10],
      [28, 24],
    ] as const)
      bmp.writeUInt32LE(value, at);
    writeFileSync(join(dataDir, 'a.bmp'), bmp);
    expect(await preloadThumbnails(names)).toEqual({ ready: 5, queued: 5, failed: 0 });
    for (const rel of names)
      expect(await sizeOf(await get({ rel, thumb: '1' }))).toMatchObject({ width: 20, height: 10 });

    vi.spyOn(console, 'error').mockReturnValueOnce();
    // One file exists but holds no picture, the other is missing: both are counted as failed, and
    // the call still resolves.
    expect(await preloadThumbnails(['video.mp4', 'missing.png'])).toEqual({ ready: 0, queued: 2, failed: 2 });
  });
});
