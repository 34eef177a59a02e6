/*
 * Runs the shell, clipboard and dialog operations on real files in a temporary data directory,
 * with the desktop and the asking window mocked. A test that needs the desktop provides one with
 * just the methods it expects to be called, and does so before the operation, which looks the
 * desktop up when it runs. The mocked `ask` is shared by the whole file and keeps its calls, so
 * the clipboard test can take the picture from the first of them.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import type { AskingWindow } from '#common/protocol/operations';
import type { Desktop } from '#desktop/interface';
import { provideDesktop } from '#main/core/desktop';
import { plainPicture } from '#main/testing/pictures';
import { useTemporaryUserData } from '#main/testing/userData';
import { clipboardOperations, dialogOperations, shellOperations } from './operations';

const dataDir = useTemporaryUserData();
const ask = vi.fn(async (..._call: unknown[]) => {});
const window = { ask } as unknown as AskingWindow;
// Several operations log on their way, failing or not; muted once here for all tests.
for (const name of ['log', 'warn', 'error'] as const) vi.spyOn(console, name).mockReturnValue();

test('a stored file is revealed, or else its folder opened', async () => {
  const openPath = vi.fn(async () => '');
  const showItemInFolder = vi.fn(async () => {});
  provideDesktop({ openPath, showItemInFolder } as Partial<Desktop> as Desktop);
  mkdirSync(join(dataDir, 'images'));
  const [kept, gone] = [join(dataDir, 'images', 'a.png'), join(dataDir, 'images', 'b.png')];
  writeFileSync(kept, '');

  expect(await shellOperations.showItemInFolder('images/a.png')).toEqual({ success: true, path: kept });
  expect(showItemInFolder).toHaveBeenCalledExactlyOnceWith(kept);
  const parent = join(dataDir, 'images');
  expect(await shellOperations.showItemInFolder(gone)).toEqual({ success: true, path: parent, fallback: 'parent' });
  // An empty text from `openPath` means success, any other is the reason of a failure. This one
  // holds for a single call, after which "" is answered again.
  openPath.mockResolvedValueOnce('no program');
  expect(await shellOperations.showItemInFolder(gone)).toMatchObject({ success: false, path: gone });
  // Here the folder is missing as well, so nothing is opened and the count below stays at two.
  expect(await shellOperations.showItemInFolder('never/a.png')).toMatchObject({ success: false });
  expect(openPath).toHaveBeenCalledTimes(2);

  // Unlike revealing, opening takes the path as it stands: "images" exists in the data directory
  // but is looked up from the working directory.
  expect(await shellOperations.openPath('images')).toBe('path not found: images');
  expect(await shellOperations.openPath('')).toBe('empty path');
});

test('a copied picture reaches the page as a PNG with its transparency', async () => {
  const background = { r: 255, g: 0, b: 0, alpha: 0.5 };
  await plainPicture(4, 2, background, 4).webp().toFile(join(dataDir, 'a.webp'));
  writeFileSync(join(dataDir, 'a.txt'), 'text');

  expect(await clipboardOperations.writeImage(window, 'a.webp')).toEqual({ success: true });
  const [service, png] = ask.mock.calls[0] ?? [];
  expect(service).toBe('writeClipboardImage');
  expect(await sharp(png as Uint8Array).metadata()).toMatchObject({
    format: 'png',
    width: 4,
    height: 2,
    hasAlpha: true,
  });

  // The file exists but cannot be decoded, which has an error text of its own, apart from that of
  // a missing file.
  expect(await clipboardOperations.writeImage(window, 'a.txt')).toEqual({ success: false, error: '无法读取图片' });
  expect(await clipboardOperations.writeImage(window, 'none.png')).toEqual({ success: false, error: '文件不存在' });
  ask.mockRejectedValueOnce(new Error('not allowed'));
  expect(await clipboardOperations.writeImage(window, 'a.webp')).toEqual({ success: false, error: 'not allowed' });
});

test('a dialog that cannot be shown is answered as cancelled, with its reason', async () => {
  const showOpenDialog = () => Promise.reject(new Error('no display'));
  provideDesktop({ showOpenDialog } as Partial<Desktop> as Desktop);
  expect(await dialogOperations.openFile(window, {})).toEqual({ canceled: true, filePaths: [], error: 'no display' });
});
