/*
 * Tests the Windows System against shell scripts that take the place of powershell.exe in PATH, so
 * it checks how output and ending are handled, not the PowerShell code.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { useFakePrograms } from '../testing';
import { windows } from './windows';

const programs = useFakePrograms();

test('a failure is told by what the script prints, not by the XML of PowerShell', async () => {
  programs.install('powershell.exe', `echo '#< CLIXML' >&2; printf 系统找不到指定的文件。; exit 1`);
  expect(await windows.open('C:\\nothing.txt')).toBe('系统找不到指定的文件。');
});

test('the error box is waited for, however long it stands', async () => {
  const closed = join(programs.folder, 'closed');
  programs.install('powershell.exe', `sleep 2; : > '${closed}'`); // longer than a program that is handed over is watched
  await windows.showError('织梦', '无法启动');
  // The file appears after 2 seconds, so a showError that settled after 1.5 would fail here.
  expect(existsSync(closed)).toBe(true);
});
