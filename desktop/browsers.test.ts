/*
 * Checks that an unwritable profile is reported before browsers are looked for, so none needs to
 * be installed.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startBrowser } from './browsers';

test('a profile that cannot be written is told as such, and not as a missing browser', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-browser-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // A plain file as parent makes creating the folder fail even for root, whom permissions would
  // not stop.
  writeFileSync(join(folder, 'file'), '');
  await expect(startBrowser(join(folder, 'file', 'browser'), [])).rejects.toThrow(/配置目录 .*browser 无法写入/);
});
