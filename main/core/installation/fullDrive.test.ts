import { tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import { expect, test, vi } from 'vitest';
import { tellFullDrive } from './fullDrive';

test('a full drive is named, also for a folder that is still to be made', () => {
  const folder = join(tmpdir(), 'not made', 'data');
  expect(tellFullDrive([folder], 0)).toBeUndefined();
  const [, drive = ''] = tellFullDrive([folder], Number.POSITIVE_INFINITY)?.match(/^磁盘 (.+) 已满/) ?? [];
  expect([drive.startsWith(parse(folder).root), folder.startsWith(drive)]).toEqual([true, true]);
});

test('a drive that is gone, as only Windows has them, is passed over', async () => {
  vi.doMock('node:path', async (importActual) => (await importActual<typeof import('node:path')>()).win32);
  vi.resetModules();
  const onWindows = await import('./fullDrive');
  expect(onWindows.tellFullDrive(['Z:\\data', tmpdir()], Number.POSITIVE_INFINITY)).toMatch(/^磁盘 \/.* 已满/);
});
