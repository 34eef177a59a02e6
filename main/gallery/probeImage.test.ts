import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { plainPicture } from '#main/testing/pictures';
import { useTemporaryUserData } from '#main/testing/userData';
import { probeImage } from './probeImage';

const folder = useTemporaryUserData();
const zeros = (count: number) => Array<number>(count).fill(0);
const ascii = (text: string) => [...Buffer.from(text, 'latin1')];
const frame = (marker: number) => [0xff, marker, 0, 17, 8, 1, 2, 3, 4, ...zeros(8)]; // 258 high, 772 wide

function probe(bytes: number[]) {
  const path = join(folder, 'picture');
  writeFileSync(path, Buffer.from(bytes));
  const { width, height, size } = probeImage(path);
  expect(size).toBe(bytes.length);
  return [width, height];
}

test.each(['png', 'jpeg', 'gif', 'webp'] as const)('measures a %s file as its writer made it', async (format) => {
  const path = join(folder, `picture.${format}`);
  const picture = plainPicture(700, 301, '#f008', 4);
  await picture.toFormat(format).toFile(path);
  expect(probeImage(path)).toMatchObject({ width: 700, height: 301 });
});

test.each([
  { why: 'an 11-byte file', bytes: [...ascii('GIF89a'), 1, 0, 2, 0, 0], expected: [0, 0] },
  { why: 'a GIF that ends behind its size', bytes: [...ascii('GIF89a'), 1, 0, 2, 0, 0, 0], expected: [1, 2] },
  { why: 'a PNG that ends before its height', bytes: [...ascii('\x89PNG'), ...zeros(15), 9], expected: [9, 0] },
  {
    why: 'a BMP whose rows begin at the top',
    bytes: [...ascii('BM'), ...zeros(16), 5, 0, 0, 0, 0xfd, 0xff, 0xff, 0xff],
    expected: [5, 3],
  },
  {
    why: 'a lossy WebP with a scaling code',
    bytes: [...ascii('RIFF0000WEBPVP8 '), ...zeros(10), 5, 0xc0, 6, 0x40],
    expected: [5, 6],
  },
  { why: 'a short lossless WebP', bytes: [...ascii('RIFF0000WEBPVP8L'), ...zeros(4), 0x2f, 0x3f], expected: [64, 1] },
  { why: 'a progressive JPEG', bytes: [0xff, 0xd8, ...frame(0xc2)], expected: [772, 258] },
  {
    why: 'a JPEG with fill bytes, garbage and a table before its frame',
    bytes: [0xff, 0xd8, 7, 0xff, 0xff, 0xc4, 0, 4, 0xff, 0xc0, ...frame(0xc0)],
    expected: [772, 258],
  },
  {
    why: 'a JPEG whose frame lies behind the first 32 KiB',
    bytes: [0xff, 0xd8, 0xff, 0xe1, 0x7f, 0xff, ...zeros(32765), ...frame(0xc0)],
    expected: [0, 0],
  },
  { why: 'an SVG', bytes: ascii('<svg width="3" height="4"/>'), expected: [0, 0] },
])('reads the header of $why', ({ bytes, expected }) => {
  expect(probe(bytes)).toEqual(expected);
});

test('a missing file measures nothing', () => {
  expect(probeImage(join(folder, 'missing'))).toEqual({ width: 0, height: 0, size: 0 });
});
