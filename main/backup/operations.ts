/*
 * Gathers what a page can ask of backups into one table of operations. Those wrapped in
 * `withWindow` receive the asking window, which they need for progress events or as the parent of
 * a dialog. Restoring an external file first imports it and then takes the same path as restoring
 * a listed one, including the restart. Cancelled dialogs, failed imports or exports and refused
 * settings come back as failure results instead of exceptions.
 */
import {
  type BackupExportResult,
  type BackupInterval,
  type BackupOutcome,
  type BackupRestoreResult,
  DIALOG_CANCELLED,
} from '#common/installation/backup';
import { type AskingWindow, withWindow } from '#common/protocol/operations';
import { getDesktop } from '#main/core/desktop';
import { autoBackupFailure } from './autoBackup';
import { backupDatabase, backupFull } from './backup';
import { getSettings, setSettings } from './backupSettings';
import { failure } from './outcome';
import { deleteBackup, listBackups } from './records';
import { restoreFromRecord } from './restore/restore';
import { verifyBackup } from './restore/verify';
import { cancelCurrent, type OnProgress } from './task';
import { exportBackupTo, importBackup } from './transfer';

/** The answer reaches the page first. */
const RELAUNCH_AFTER_MS = 200;
const WINDOW_GONE = '窗口不可用';
const filters = [{ name: 'Trellisk 备份', extensions: ['zip'] }];

function progressTo(window: AskingWindow): OnProgress {
  return (event) => window.push('backup:progress', event);
}

async function restore(window: AskingWindow, fileName: string): Promise<BackupRestoreResult> {
  const result = await restoreFromRecord(fileName, progressTo(window));
  // The timer is not awaited, so the result returns at once. After a failed restore the app keeps
  // running.
  if (result.success) setTimeout(() => getDesktop().restart(), RELAUNCH_AFTER_MS);
  return result;
}

async function restoreFromExternal(window: AskingWindow): Promise<BackupRestoreResult> {
  if (window.isClosed()) return failure(WINDOW_GONE);
  const reply = await getDesktop().showOpenDialog(window, { title: '选择备份文件', filters, properties: ['openFile'] });
  const [path] = reply.filePaths;
  if (reply.canceled || !path) return failure(DIALOG_CANCELLED);
  // `failure` as the second argument catches only a failed import; a rejection from `restore`
  // itself goes on to the caller.
  return importBackup(path).then((fileName) => restore(window, fileName), failure);
}

async function exportTo(window: AskingWindow, fileName: string): Promise<BackupExportResult> {
  if (window.isClosed()) return failure(WINDOW_GONE);
  const options = { title: '导出备份', defaultPath: fileName, filters };
  const { canceled, filePath } = await getDesktop().showSaveDialog(window, options);
  // An empty path counts as cancelled too.
  if (canceled || !filePath) return failure(DIALOG_CANCELLED);
  return exportBackupTo(fileName, filePath).then(() => ({ success: true, exportedPath: filePath }), failure);
}

/**
 * An argument left undefined keeps its stored setting, so either can be changed alone.
 */
function saveSettings(interval?: BackupInterval, maxCount?: number): BackupOutcome {
  try {
    setSettings({ interval, maxCount });
    return { success: true };
  } catch (error) {
    return failure(error);
  }
}

export const backupOperations = {
  list: listBackups,
  db: withWindow((window) => backupDatabase(progressTo(window))),
  full: withWindow((window) => backupFull(progressTo(window))),
  cancel: cancelCurrent,
  autoBackupFailure,
  verify: verifyBackup,
  restore: withWindow(restore),
  restoreFromExternal: withWindow(restoreFromExternal),
  exportTo: withWindow(exportTo),
  delete: deleteBackup,
  getSettings,
  setSettings: saveSettings,
};
