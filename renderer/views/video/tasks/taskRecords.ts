// The local records of the tasks that the page has seen. Records and errors are kept by task, so that a late answer
// can only concern the task it was asked for.
import { onScopeDispose, shallowReactive } from 'vue';
import type { CloudVideoTask, VideoTaskRequest } from '#common/cloud/video';
import { messageOf } from '#common/errors';
import type { VideoGeneration } from '#common/records/videoGeneration';
import { buildSyncPayload } from './syncInput';

const SYNC_FAILED = '同步任务记录失败';

/** `onDeleted` learns of each task whose record the user has deleted. */
export function useTaskRecords(onDeleted: (id: string) => void) {
  const records = shallowReactive(new Map<string, VideoGeneration>());
  /** The last failure of each task, until something succeeds for it */
  const errors = shallowReactive(new Map<string, string>());
  const savingIds = shallowReactive(new Set<string>());

  function keep(record: VideoGeneration | null | undefined) {
    if (record) records.set(record.id, record);
  }

  function forget(id: string) {
    records.delete(id);
    errors.delete(id);
    onDeleted(id);
  }

  /** Answers whether the task is still wanted, which a failure does not change. */
  async function sync(task: CloudVideoTask, request?: VideoTaskRequest): Promise<boolean> {
    try {
      const record = await api.videoGen.invoke('syncTask', buildSyncPayload(task, request));
      errors.delete(task.id);
      if (record) keep(record);
      else forget(task.id);
      return record !== null;
    } catch (failure) {
      errors.set(task.id, messageOf(failure, SYNC_FAILED));
      return true;
    }
  }

  async function syncAll(tasks: CloudVideoTask[]) {
    try {
      const inputs = tasks.map((task) => buildSyncPayload(task));
      await api.videoGen.invoke('syncTasks', inputs);
      for (const { id } of tasks) errors.delete(id);
    } catch (failure) {
      for (const { id } of tasks) errors.set(id, messageOf(failure, SYNC_FAILED));
    }
  }

  async function read(id: string) {
    try {
      const record = await api.videoGen.invoke('get', id);
      if (record) keep(record);
      else records.delete(id);
    } catch (failure) {
      errors.set(id, messageOf(failure, '读取任务记录失败'));
    }
  }

  async function save(task: CloudVideoTask) {
    savingIds.add(task.id);
    try {
      if (!(await sync(task))) return;
      const { success, item, error } = await api.videoGen.invoke('save', task.id);
      keep(item);
      if (success) errors.delete(task.id);
      else errors.set(task.id, error || '保存失败');
    } catch (failure) {
      errors.set(task.id, messageOf(failure, '保存失败'));
    } finally {
      savingIds.delete(task.id);
    }
  }

  function notePushed(record: VideoGeneration) {
    // An automatic save has succeeded where the user's failed, or was refused because of it.
    if (record.local_exists && !records.get(record.id)?.local_exists) errors.delete(record.id);
    keep(record);
  }

  onScopeDispose(api.videoGen.onUpdated(notePushed));
  onScopeDispose(api.videoGen.onDeleted(({ id }) => forget(id)));

  return { records, errors, savingIds, forget, sync, syncAll, read, save };
}
