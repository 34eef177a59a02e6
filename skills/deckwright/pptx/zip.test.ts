/*
 * Packs entries with createZip and reads them back to compare names, data, order and form. Of the
 * four, just the 20,000 bytes of repeated XML get smaller by deflating, so the others stay stored.
 */
import { expect, test } from 'vitest';
import { readZip } from '../testing';
import { crc32, createZip } from './zip';

test('an archive reads back in order, each entry in its smaller form', async () => {
  const texts = { 'a.txt': 'abc', 'b/long.xml': '<a/>'.repeat(5000), 'empty.md': '', 'c.txt': 'c' };
  const entries = Object.entries(texts).map(([name, text]) => ({ name, data: Buffer.from(text) }));
  const read = await readZip(createZip(entries));
  expect(read).toEqual(entries.map((entry) => ({ ...entry, isDeflated: entry.name === 'b/long.xml' })));
  expect(crc32(Buffer.from('123456789'))).toBe(0xcbf43926);
});

// A name's length has a field of 16 bits, so 65535 bytes is the most and 65536 must throw.
test('an archive may be empty, but never holds more than its fields can count', () => {
  expect(createZip([])).toEqual(Buffer.from([0x50, 0x4b, 5, 6, ...Array(18).fill(0)]));
  expect(() => createZip([{ name: 'n'.repeat(65536), data: Buffer.alloc(0) }])).toThrow('out of range');
});
