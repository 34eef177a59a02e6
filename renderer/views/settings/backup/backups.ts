// What the backup panel shows and does. The work itself is the back end's. People go on to other pages meanwhile, so
// this outlasts the panel: the next one shows the running task, and can cancel it.

import { defineStore } from 'pinia';
import { computed, onScopeDispose, reactive, ref, shallowRef } from 'vue';
import { messageOf } from '#common/errors';
import {
  type BackupProgressEvent,
  type BackupRecord,
  type BackupRestoreResult,
  type BackupSettings,
  DIALOG_CANCELLED,
} from '#common/installation/backup';
import { showToast } from '#shell/controls/overlays/toast';
import { explainFullDisk } from '#shell/errorMessages';
import { useResult } from '../result';

const RESULT_MS = 4000;
const RESTORE_FAILURE_MS = 5000;

const asFailure = (error: unknown) => ({ success: false, error: messageOf(error) });

/** The last event of the running task. They come by the thousand, and the page draws once a frame. */
function useProgress(isWanted: () => boolean) {
  const progress = shallowRef<BackupProgressEvent>();
  let last: BackupProgressEvent;
  let frame = 0;

  api.backup.onProgress((event) => {
    if (!isWanted()) return;
    last = event;
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      progress.value = last;
    });
  });

  function clearProgress() {
    cancelAnimationFrame(frame);
    frame = 0;
    progress.value = undefined;
  }

  onScopeDispose(() => api.backup.offProgress());
  return { progress, clearProgress };
}

export const useBackupStore = defineStore('backups', () => {
  /** Unknown until the first answer, and so are the settings */
  const backups = shallowRef<BackupRecord[]>();
  const settings = reactive<BackupSettings>({ interval: 'off', maxCount: 5 });
  const task = ref<'backup' | 'restore'>();
  const isBusy = computed(() => Boolean(task.value));
  const { result, show, clear } = useResult();
  const { progress, clearProgress } = useProgress(() => isBusy.value);
  let isPanelShown = false;
  api.backup.onAutoEnded(() => void loadBackups());

  /** For the panel's setup; it counts as shown until it is unmounted. */
  function attachPanel() {
    isPanelShown = true;
    onScopeDispose(() => {
      isPanelShown = false;
    });
    void loadBackups();
  }

  /** Nobody may take a backup for made that has failed behind another page. */
  function tell(kind: 'success' | 'error', text: string, forMs?: number) {
    if (isPanelShown) show(kind, text, forMs);
    else showToast(text, { kind });
  }

  async function loadBackups() {
    try {
      Object.assign(settings, await api.backup.invoke('getSettings'));
      backups.value = await api.backup.invoke('list');
    } catch (error) {
      console.error('Loading the backups failed:', error);
    }
  }

  async function saveBackupSettings() {
    const answer = await api.backup.invoke('setSettings', settings.interval, settings.maxCount).catch(asFailure);
    if (!answer.success) tell('error', `保存设置失败: ${explainFullDisk(answer.error)}`, RESULT_MS);
    void loadBackups(); // an answer from before may have laid the former settings over these
  }

  function startTask(kind: 'backup' | 'restore') {
    task.value = kind;
    clear();
  }

  function endTask() {
    task.value = undefined;
    clearProgress();
  }

  async function doBackup(operation: 'db' | 'full') {
    startTask('backup');
    try {
      await api.backup.invoke(operation);
      tell('success', '备份完成', RESULT_MS);
      await loadBackups();
    } catch (error) {
      tell('error', `备份失败: ${explainFullDisk(messageOf(error))}`, RESULT_MS);
    }
    endTask();
  }

  function cancelTask() {
    api.backup.invoke('cancel').catch(() => {});
  }

  /** Answers whether it succeeded; then the panel stays locked until the application has restarted. */
  async function runRestore(ask: () => Promise<BackupRestoreResult>): Promise<boolean> {
    startTask('restore');
    const { success, error } = await ask().catch(asFailure);
    if (success) {
      tell('success', '恢复成功，应用即将重启...');
      return true;
    }
    if (error !== DIALOG_CANCELLED) tell('error', `恢复失败: ${explainFullDisk(error)}`, RESTORE_FAILURE_MS);
    endTask();
    void loadBackups(); // there is a new snapshot, perhaps an imported archive, and older ones may be gone
    return false;
  }

  async function exportBackup({ fileName }: BackupRecord) {
    const { success, error } = await api.backup.invoke('exportTo', fileName).catch(asFailure);
    if (task.value === 'restore') return; // a long copy must not take the line from a restore begun meanwhile
    if (success) tell('success', '已导出', RESULT_MS);
    else if (error !== DIALOG_CANCELLED) tell('error', `导出失败: ${explainFullDisk(error)}`, RESULT_MS);
  }

  async function removeBackup({ fileName }: BackupRecord) {
    await api.backup.invoke('delete', fileName).catch((error) => console.error('Deleting a backup failed:', error));
    await loadBackups();
  }

  return {
    backups,
    settings,
    task,
    isBusy,
    result,
    progress,
    attachPanel,
    saveBackupSettings,
    doBackup,
    cancelTask,
    doRestore: ({ fileName }: BackupRecord) => runRestore(() => api.backup.invoke('restore', fileName)),
    restoreFromExternal: () => runRestore(() => api.backup.invoke('restoreFromExternal')),
    exportBackup,
    removeBackup,
  };
});
