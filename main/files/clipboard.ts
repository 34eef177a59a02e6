import { existsSync } from 'node:fs';
import { messageOf } from '#common/errors';
import type { ClipboardImageResult } from '#common/files';
import type { AskingWindow } from '#common/protocol/operations';
import { openImage } from '#main/core/images';
import { getAbsolutePath } from './paths';

/** Copies a stored picture as a PNG with its transparency; the page puts it on the system's clipboard. */
export async function copyImageToClipboard(window: AskingWindow, filePath: string): Promise<ClipboardImageResult> {
  const path = getAbsolutePath(filePath);
  if (!existsSync(path)) return { success: false, error: '文件不存在' };
  const png = await openImage(path)
    .then((image) => image.png().toBuffer())
    .catch(() => undefined);
  if (!png) return { success: false, error: '无法读取图片' };
  try {
    await window.ask('writeClipboardImage', png);
    return { success: true };
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}
