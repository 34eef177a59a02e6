// Saves a video of the cloud to a file that the user chooses; the library knows nothing of it.

import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isWebAddress } from '#common/paths';
import type { AskingWindow } from '#common/protocol/operations';
import { getDesktop } from '#main/core/desktop';
import { passGate } from '#main/core/gate';
import { getDataDir } from '#main/core/installation/dataDir';
import { copyWhole } from '#main/core/migration/dataFiles';
import { proposedName } from './fileNames';
import { downloadVideo, INVALID_ADDRESS, reasonOf, runTransfer } from './transfer';

const FILTERS = [
  { name: 'Video', extensions: ['mp4', 'mov', 'webm'] },
  { name: 'All Files', extensions: ['*'] },
];

/**
 * Each failure, that of the dialog included, comes back as an answer with its reason.
 * `defaultName` only shapes the name that the dialog proposes.
 */
export async function downloadRemoteVideo(
  window: AskingWindow,
  address: string,
  defaultName = '',
): Promise<{ success: true; path: string } | { success: false; error: string }> {
  // Checked before the dialog opens, so nobody chooses a file for an address that cannot be
  // fetched.
  if (!isWebAddress(address)) return { success: false, error: INVALID_ADDRESS };
  const options = { title: '保存视频', defaultPath: proposedName(defaultName), filters: FILTERS };
  try {
    const { canceled, filePath } = await getDesktop().showSaveDialog(window, options);
    if (canceled || !filePath) return { success: false, error: '已取消' };
    // The dialog may have stood open for long.
    await passGate(() => runTransfer((signal) => downloadTo(filePath, address, signal)));
    return { success: true, path: filePath };
  } catch (error) {
    return { success: false, error: reasonOf(error) };
  }
}

async function downloadTo(target: string, address: string, signal: AbortSignal): Promise<void> {
  // The time and a random part keep two saves at the same moment from writing to one file.
  const temporary = join(getDataDir(), 'tmp', `video-${Date.now()}-${randomUUID().slice(0, 8)}.tmp`);
  try {
    await downloadVideo(address, () => temporary, signal);
    // Reached only after a complete download; until then the chosen file is untouched.
    await copyWhole(temporary, target);
  } finally {
    // Runs after success and failure alike. An absent file is no error here, and a failed removal
    // must not hide how the download ended.
    await rm(temporary, { force: true }).catch(() => {});
  }
}
