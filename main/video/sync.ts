// Whoever asks the cloud about a task, mostly a page, reports it here; a finished one is then saved without being asked.
import type { VideoGeneration, VideoTaskSyncInput } from '#common/records/videoGeneration';
import { getDatabase } from '#main/core/store/database';
import { pushToAllWindows } from '#main/core/windows';
import { queueAutoSave } from './autoSave';
import { currentDownloadStatus, shouldAutoSave } from './downloadState';
import { cloudTaskIdOf, mergeTask } from './mergeTask';
import { findGeneration, parseRow, writeGeneration } from './records';

const NO_ID = '缺少视频任务 ID';

/** Null when the user has deleted the task's record. */
export function syncCloudTask(input: VideoTaskSyncInput): VideoGeneration | null {
  if (!cloudTaskIdOf(input?.task)) throw new Error(NO_ID);
  return syncAll([input])[0] ?? null;
}

/** Deleted records are left out. A task without an id fails the call; those before it stay written. */
export function syncCloudTasks(inputs: VideoTaskSyncInput[]): VideoGeneration[] {
  const reported = Array.isArray(inputs) ? inputs.filter((input) => input?.task) : [];
  const nameless = reported.findIndex(({ task }) => !cloudTaskIdOf(task));
  const records = syncAll(nameless < 0 ? reported : reported.slice(0, nameless));
  if (nameless >= 0) throw new Error(NO_ID);
  return records;
}

function syncAll(inputs: VideoTaskSyncInput[]): VideoGeneration[] {
  // Every poll reports a whole list: one transaction waits for the disk once.
  const records = getDatabase().transaction(() => inputs.flatMap((input) => mirror(input) ?? []))();
  for (const record of records) {
    pushToAllWindows('videoGen:updated', record);
    if (shouldAutoSave(record)) queueAutoSave(record.id);
  }
  return records;
}

function mirror(input: VideoTaskSyncInput): VideoGeneration | undefined {
  const stored = findGeneration(cloudTaskIdOf(input.task)) ?? parseRow({});
  if (stored.is_deleted) return undefined;
  const record = mergeTask(stored, input, new Date().toISOString());
  writeGeneration(record);
  return { ...record, download_status: currentDownloadStatus(record) };
}
