import { existsSync, statfsSync, statSync } from 'node:fs';
import { dirname } from 'node:path';

/** With less, neither the store nor a browser can start, and each gives another reason for it. */
const LEAST_BYTES = 16 * 1024 * 1024;

/** The nearest folder that is there; none on a drive that is gone. */
function findExisting(path: string): string | undefined {
  if (existsSync(path)) return path;
  const parent = dirname(path);
  return parent === path ? undefined : findExisting(parent);
}

/** Says which drive is full, if one of those that hold these folders is. */
export function tellFullDrive(folders: string[], leastBytes = LEAST_BYTES): string | undefined {
  for (const folder of folders) {
    let drive = findExisting(folder);
    if (!drive) continue;
    const { bavail, bsize } = statfsSync(drive);
    if (bavail * bsize >= leastBytes) continue;
    const { dev } = statSync(drive);
    while (dirname(drive) !== drive && statSync(dirname(drive)).dev === dev) drive = dirname(drive);
    return `磁盘 ${drive} 已满（剩余 ${Math.floor((bavail * bsize) / 1024 / 1024)} MB），请清理出空间后重试。`;
  }
}
