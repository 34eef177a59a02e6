/*
 * Checks that one start at a time holds the lock of a folder, and that later starts can reach the
 * holder through its socket. The locks are real files in temporary folders, and all the competing
 * starts happen inside this one process. A lock has to be released before its folder can be taken
 * again.
 */
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { askRunning, takeLock } from './lock';

const folders: string[] = [];
function newFolder(name = '') {
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-lock-'));
  folders.push(folder);
  // With a name, the answer is a subfolder that doesn't exist yet; `takeLock` creates it.
  return join(folder, name);
}
afterEach(() => {
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true });
});

test('a second start reaches the first, and folders whose names only differ late stay apart', async () => {
  // Long enough to push the socket path over 100 bytes, so the hashed name is used. The two
  // folders differ in their last character alone, which a path cut short would lose.
  const deep = 'x'.repeat(120);
  const folder = newFolder(deep);
  const other = join(folder, '..', `${deep}2`);
  const lock = await takeLock(folder);
  const second = await takeLock(other);
  expect(await takeLock(folder)).toBeUndefined();

  const answer = askRunning(folder, 'show'); // asked before the first one listens
  lock?.serve(async (command) => `first: ${command}`);
  second?.serve(async (command) => `second: ${command}`);
  expect(await answer).toBe('first: show');
  expect(await askRunning(other, 'show')).toBe('second: show');

  lock?.release();
  expect(await askRunning(folder, 'show')).toBeUndefined();
  // `askRunning` takes the lock for a moment to find out that nobody holds it; this shows that it
  // gave it back.
  (await takeLock(folder))?.release();
  second?.release();
});

test('a damaged lock is emptied in place, and what else stops a start is named', async () => {
  const folder = newFolder();
  const path = join(folder, 'lock');
  writeFileSync(path, 'not a database'.repeat(99));
  const { ino } = statSync(path);
  const locks = [await takeLock(folder), await takeLock(folder)];
  // The same inode proves that the file was emptied and not replaced.
  expect([...locks.map(Boolean), statSync(path).ino]).toEqual([true, false, ino]);
  locks[0]?.release();
  rmSync(path);
  // A folder in the lock's place cannot be opened as a database, and the error has to name the
  // path.
  mkdirSync(path);
  await expect(takeLock(folder)).rejects.toThrow(path);
});

test('of many starts at the same moment one wins', async () => {
  const folder = newFolder();
  const locks = await Promise.all(Array.from({ length: 8 }, () => takeLock(folder)));
  expect(locks.filter(Boolean)).toHaveLength(1);
  locks.find(Boolean)?.release();
});
