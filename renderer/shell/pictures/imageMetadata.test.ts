/*
 * Builds tiny JPEG and PNG data URLs byte by byte and checks which parts `stripImageMetadata`
 * drops, and that input it cannot follow comes back as it was.
 */
import { expect, test } from 'vitest';
import { stripImageMetadata } from './imageMetadata';

const jpeg = (...bytes: number[]) => `data:image/jpeg;base64,${btoa(String.fromCharCode(...bytes))}`;
const START = [0xff, 0xd8];
/**
 * The length 4 counts its own two bytes and the two data bytes after them.
 */
const EXIF = [0xff, 0xe1, 0, 4, 1, 2];
const COMMENT = [0xff, 0xfe, 0, 3, 9];
const TABLE = [0xff, 0xdb, 0, 4, 7, 7];
/**
 * After the three-byte header come image data in which `FF 00` and `FF D0` must not be taken for
 * the end; `FF D9` is the end.
 */
const SCAN = [0xff, 0xda, 0, 3, 1, 5, 0xff, 0, 6, 0xff, 0xd0, 8, 0xff, 0xd9];

/**
 * Length, type, data and four bytes in place of the checksum, which the code under test does not
 * verify. The length fits one byte, so data must stay below 256 bytes.
 */
const chunk = (type: string, ...data: number[]) => [
  0,
  0,
  0,
  data.length,
  ...[...type].map((c) => c.charCodeAt(0)),
  ...data,
  1,
  2,
  3,
  4,
];
const png = (...chunks: number[][]) =>
  `data:image/png;base64,${btoa(String.fromCharCode(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, ...chunks.flat()))}`;

test.each([
  {
    why: 'metadata and what follows the end',
    from: jpeg(...START, ...EXIF, ...COMMENT, ...TABLE, ...SCAN, 1, 2),
    to: jpeg(...START, ...TABLE, ...SCAN),
  },
  {
    why: 'fill bytes before a marker',
    from: jpeg(...START, 0xff, 0xff, ...TABLE, ...SCAN),
    to: jpeg(...START, ...TABLE, ...SCAN),
  },
  {
    why: 'text chunks',
    from: png(chunk('IHDR', 1), chunk('tEXt', 2), chunk('iCCP', 3), chunk('pHYs', 4), chunk('IEND'), [9]),
    to: png(chunk('IHDR', 1), chunk('pHYs', 4), chunk('IEND')),
  },
])('drops $why', ({ from, to }) => {
  expect(stripImageMetadata(from)).toBe(to);
  // The header is matched in either case, and `JPG` is written back as `jpeg`.
  expect(stripImageMetadata(from.replace('image/jpeg', 'IMAGE/JPG').replace('image/png', 'IMAGE/PNG'))).toBe(to);
});

test.each([
  { why: 'a segment beyond the end', uri: jpeg(...START, 0xff, 0xe1, 0, 99, 1) },
  { why: 'stray bytes in place of a marker', uri: jpeg(...START, ...EXIF, 5, 5, 5) },
  { why: 'a chunk that is cut off', uri: png(chunk('tEXt', 1), [0, 0, 0, 9, 1, 1, 1, 1]) },
  { why: 'text that is no base64', uri: 'data:image/png;base64,?!' },
  { why: 'another type', uri: 'data:image/webp;base64,AAAA' },
  { why: 'a path', uri: '/home/me/a.png' },
])('returns $why unchanged', ({ uri }) => {
  expect(stripImageMetadata(uri)).toBe(uri);
});
