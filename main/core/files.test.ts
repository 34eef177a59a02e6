/*
 * Checks that both ways of replacing a file flush it beside its place before the rename, with a
 * spy that notes the size and whether the target exists.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { copyFile, open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { replaceFile, replaceFileBy } from './files';

const folder = mkdtempSync(join(tmpdir(), 'trellisk-test-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('a file is on the disk before it takes its place', async () => {
  const target = join(folder, '图片.png');
  const source = join(folder, 'source.png');
  writeFileSync(source, 'copied');
  const file = await open(source);
  // The class of file handles is not exported, so an opened file has to lend its prototype,
  // through which the spy meets the handles that `flushFile` opens.
  const flush = vi.spyOn(Object.getPrototypeOf(file), 'datasync');
  await file.close();
  const flushed: unknown[] = [];
  flush.mockImplementation(async function (this: typeof file) {
    flushed.push({ size: (await this.stat()).size, isInPlace: existsSync(target) });
  });

  await replaceFile(target, 'written');
  expect(readFileSync(target, 'utf8')).toBe('written');
  // Otherwise the target would already exist at the second flush.
  rmSync(target);
  await replaceFileBy(target, (beside) => copyFile(source, beside));
  expect(flushed).toEqual([
    { size: 7, isInPlace: false },
    { size: 6, isInPlace: false },
  ]);
});
