import { tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import { expect, test } from 'vitest';
import { tellFullDrive } from './fullDrive';

test('a full drive is named, also for a folder that is still to be made', () => {
  const folder = join(tmpdir(), 'not made', 'data');
  expect(tellFullDrive([folder], 0)).toBeUndefined();
  const [, drive = ''] = tellFullDrive([folder], Number.POSITIVE_INFINITY)?.match(/^磁盘 (.+) 已满/) ?? [];
  expect([drive.startsWith(parse(folder).root), folder.startsWith(drive)]).toEqual([true, true]);
});
