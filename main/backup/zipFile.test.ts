/*
 * Reads archives made with `createZip` back and checks that nothing in them is lost or left over.
 * The contents are deflated here, since `createZip` takes them ready. The large archive is written
 * to disk, where Python's zipfile and `entriesOf` must both understand its long fields. The other
 * test keeps its archives in memory and compares them byte by byte.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { closeSync, openSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { crc32, deflateRawSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { entriesOf } from './restore/zipEntries';
import { newFolder } from './testing';
import { createZip, type EntryFacts } from './zipFile';

/**
 * Size and checksum are those of the plain content, so what is packed has to be deflated by the
 * caller.
 */
const factsOf = (name: string, content: string, year = 2026): EntryFacts => ({
  name,
  size: Buffer.byteLength(content),
  crc32: crc32(content),
  isDeflated: true,
  modified: new Date(year, 1, 3),
  isExecutable: false,
});

/**
 * Contents of 100 bytes or more are not read, which spares Python the 5 GB entry, whose checksum
 * here is that of an empty text.
 */
const READ_BY_PYTHON = `
import json, sys, zipfile
archive = zipfile.ZipFile(sys.argv[1])
entries = archive.infolist()
def told(entry):
    return [entry.filename, entry.file_size, entry.date_time[0], archive.read(entry).decode() if entry.file_size < 100 else '']
print(json.dumps([len(entries), *map(told, [entries[0], entries[1], entries[-1]])]))
`;
const hasPython = spawnSync('python3', ['--version']).status === 0;

// Without Python the test is skipped on a developer's machine but fails in CI.
test.skipIf(!hasPython && !process.env.CI)(
  'other programs and our own read an archive above 4 GB with more than 65,535 entries',
  async () => {
    const path = join(newFolder(), '大.zip');
    const file = openSync(path, 'w');
    const gigabyte = Buffer.alloc(1 << 30); // left out of the file, which has a hole there
    const zip = createZip((bytes, position) => {
      if (bytes !== gigabyte) writeSync(file, bytes, 0, bytes.length, position);
    });

    await zip.addLong(
      { ...factsOf('片.mp4', ''), size: 5 * gigabyte.length, isDeflated: false },
      Array(5).fill(gigabyte),
    );
    // Its 18 characters take 3 bytes each, 54 in all. It starts beyond 4e9, so its place needs a
    // long field though its size does not.
    await zip.addLong(factsOf('长', '甲乙'.repeat(9)), [deflateRawSync('甲乙'.repeat(9))]);
    // The seconds of a date in 2050 do not fit 32 signed bits, so the year must survive in the old
    // date form alone.
    const [facts, content] = [factsOf('', '末', 2050), deflateRawSync('末')];
    for (let index = 0; index < 65_540; index++) zip.add({ ...facts, name: `${index}` }, content);
    zip.end();
    closeSync(file);

    expect(JSON.parse(execFileSync('python3', ['-c', READ_BY_PYTHON, path], { encoding: 'utf8' }))).toEqual([
      65_542,
      ['片.mp4', 5 * gigabyte.length, 2026, ''],
      ['长', 54, 2026, '甲乙'.repeat(9)],
      ['65539', 3, 2050, '末'],
    ]);
    let last = '';
    for await (const { entry, read } of entriesOf(path)) {
      if (entry.name === '65539') last = `${entry.modified.getFullYear()} ${await buffer(read())}`;
    }
    expect(last).toBe('2050 末');
  },
);

test('of an entry whose content breaks off nothing stays, wherever it stands', async () => {
  async function archiveOf(names: string[]) {
    const bytes = Buffer.alloc(10_000);
    const zip = createZip((piece, position) => void bytes.set(piece, position));
    for (const name of names) {
      // The failure comes after a first piece, when bytes already stand in the archive and must be
      // overwritten or cut off.
      async function* content() {
        yield Buffer.from(name);
        if (name === 'gone') throw new Error(name);
      }
      await zip.addLong(factsOf(name, name), content()).catch(() => {});
    }
    return bytes.subarray(0, zip.end());
  }
  expect(await archiveOf(['gone', 'a', 'gone', 'gone', 'b', 'gone'])).toEqual(await archiveOf(['a', 'b']));
});
