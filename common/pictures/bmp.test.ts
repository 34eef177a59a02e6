/*
 * Builds tiny BMP files in memory and compares the pixels that `decodeBmp` reads from them at
 * several colour depths. Another test checks that files too short for their stated size are
 * refused.
 */
import { expect, test } from 'vitest';
import { decodeBmp } from './bmp';

interface Bmp {
  width: number;
  height: number;
  depth: number;
  /**
   * The raw bytes of the pixel rows, each row padded to a multiple of four, the bottom row first
   * unless `height` is negative.
   */
  rows: number[];
  palette?: number[];
  masks?: number[];
}

/** A file with the common 40-byte header; `palette` and `masks` follow it, 4 bytes each. */
function bmp({ width, height, depth, rows, palette = [], masks = [] }: Bmp): Uint8Array {
  const extra = [...masks, ...palette];
  // 14 bytes of file header and 40 of the second header come before the masks and the palette.
  const start = 54 + extra.length * 4;
  const bytes = new Uint8Array(start + rows.length);
  const view = new DataView(bytes.buffer);
  bytes.set([0x42, 0x4d]);
  view.setUint32(10, start, true);
  view.setUint32(14, 40, true);
  view.setInt32(18, width, true);
  view.setInt32(22, height, true);
  view.setUint16(28, depth, true);
  view.setUint32(30, masks.length ? 3 : 0, true);
  view.setUint32(46, palette.length, true);
  extra.forEach((value, index) => {
    // Little-endian, so 0xff0000 is stored as 00 00 ff 00: blue, green, red and a spare byte.
    view.setUint32(54 + index * 4, value, true);
  });
  bytes.set(rows, start);
  return bytes;
}

const [red, green, blue, white] = [0xff0000, 0x00ff00, 0x0000ff, 0xffffff];
const fourColours = [red, green, blue, white];

// Each is a picture of two by two: red and green above, blue and white below.
test.each([
  { why: '1 bit', depth: 1, palette: [red, green], rows: [0b01000000, 0, 0, 0], height: 1, expected: [red, green] },
  { why: '4 bits', depth: 4, palette: fourColours, rows: [0x23, 0, 0, 0, 0x01, 0, 0, 0] },
  { why: '8 bits', depth: 8, palette: fourColours, rows: [2, 3, 0, 0, 0, 1, 0, 0] },
  { why: '15 bits', depth: 16, rows: [0x1f, 0, 0xff, 0x7f, 0, 0x7c, 0xe0, 0x03] },
  { why: '16 bits', depth: 16, masks: [0xf800, 0x7e0, 0x1f], rows: [0x1f, 0, 0xff, 0xff, 0, 0xf8, 0xe0, 0x07] },
  { why: '24 bits', depth: 24, rows: [255, 0, 0, 255, 255, 255, 0, 0, 0, 0, 255, 0, 255, 0, 0, 0] },
  { why: '32 bits', depth: 32, rows: [255, 0, 0, 0, 255, 255, 255, 0, 0, 0, 255, 0, 0, 255, 0, 0] },
  { why: 'rows from the top', depth: 8, height: -2, palette: fourColours, rows: [0, 1, 0, 0, 2, 3, 0, 0] },
])('reads a file with $why', ({ height = 2, expected = fourColours, ...rest }) => {
  const { data } = decodeBmp(bmp({ width: 2, height, ...rest }));
  // Read big-endian, the four bytes of a pixel become one number in the order red, green, blue,
  // alpha.
  const colours = Array.from({ length: data.length / 4 }, (_, at) => new DataView(data.buffer).getUint32(at * 4));
  // Red becomes 0xff0000ff, fully opaque. Multiplying avoids `<<`, whose signed 32-bit result
  // would be negative here.
  expect(colours).toEqual(expected.map((colour) => colour * 256 + 0xff));
});

test('refuses a file that promises more than it holds, before it takes the memory', () => {
  // Two rows of 8 bytes are promised, but only 3 bytes follow the header.
  const small = bmp({ width: 2, height: 2, depth: 24, rows: [1, 2, 3] });
  expect(() => decodeBmp(small)).toThrow('Damaged');
  new DataView(small.buffer).setInt32(18, 2_000_000_000, true);
  expect(() => decodeBmp(small)).toThrow('Damaged');
});
