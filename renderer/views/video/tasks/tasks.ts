// The account's recent tasks, and the one that the user follows. Whatever the cloud says of a task is mirrored, also
// after the page was left: that is what gets a finished video saved.
import { computed, reactive, ref, shallowRef, watch } from 'vue';
import type { CloudVideoTask, VideoTaskRequest } from '#common/cloud/video';
import { messageOf } from '#common/errors';
import { cloudClient } from '#shell/cloud/endpoints';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { isRunning } from '../labels';
import { useTaskRecords } from './taskRecords';
import { polledTasks } from './unfinished';

const POLL_MS = 3000;

export function useVideoTasks() {
  const account = useCloudAuthStore();
  const list = shallowRef<CloudVideoTask[]>([]);
  const listError = ref('');
  const current = shallowRef<CloudVideoTask>();
  /** Apart from the task's other errors, which the next poll takes away before they are read */
  const cancelError = ref('');
  const mirror = useTaskRecords((id) => {
    list.value = list.value.filter((task) => task.id !== id);
    if (current.value?.id === id) current.value = undefined;
  });

  // Answers overtake each other, so every question takes a turn, and no answer replaces that of a later turn.
  let turns = 0;
  let listedTurn = 0;
  const answers = new Map<string, { turn: number; task: CloudVideoTask | undefined }>();
  const answerAfter = (turn: number, id: string) => ((answers.get(id)?.turn ?? 0) > turn ? answers.get(id) : undefined);

  async function loadTasks() {
    const turn = ++turns;
    try {
      const listed = (await cloudClient.videoTasks({ per_page: '20' })).data ?? [];
      const ids = listed.map(({ id }) => id);
      const deleted = await api.videoGen.invoke('getDeletedIds', ids);
      if (turn < listedTurn) return;
      listedTurn = turn;
      listError.value = '';
      list.value = listed.map((task) => answerAfter(turn, task.id)?.task ?? task);
      for (const id of deleted) mirror.forget(id);
    } catch (failure) {
      if (turn > listedTurn) listError.value = messageOf(failure, '拉取任务失败');
      return;
    }
    if (list.value.length === 0) return;
    await mirror.syncAll(list.value);
    if (current.value) await mirror.read(current.value.id);
  }

  async function takeAnswer(id: string, turn: number, task: CloudVideoTask | undefined) {
    if (answerAfter(turn, id)) return;
    answers.set(id, { turn, task });
    if (current.value?.id === id) current.value = task;
    if (task) await mirror.sync(task);
    if (task?.status === 'completed') account.refreshBalancesThrottled(true).catch(() => {});
    await loadTasks();
  }

  async function refresh(id: string) {
    const turn = ++turns;
    try {
      await takeAnswer(id, turn, (await cloudClient.refreshVideoTask(id)).task);
    } catch (failure) {
      if (!answerAfter(turn, id)) mirror.errors.set(id, messageOf(failure, '刷新任务失败'));
    }
  }

  async function cancel(id: string) {
    cancelError.value = '';
    try {
      const { task } = await cloudClient.cancelVideoTask(id);
      await takeAnswer(id, ++turns, task); // later than every poll that went out meanwhile
    } catch (failure) {
      if (current.value?.id === id) cancelError.value = messageOf(failure, '取消任务失败');
    }
  }

  async function open(task: CloudVideoTask) {
    current.value = task;
    await mirror.read(task.id);
  }

  async function followSubmitted(task: CloudVideoTask | undefined, request: VideoTaskRequest) {
    current.value = task;
    if (task) await mirror.sync(task, request);
    await loadTasks();
  }

  const runningId = computed(() => (isRunning(current.value?.status) ? current.value?.id : undefined));
  watch(runningId, (id, _before, onCleanup) => {
    cancelError.value = '';
    if (!id) return;
    let isAsking = false;
    polledTasks.add(id);
    const timer = setInterval(async () => {
      if (isAsking) return; // unanswered questions would soon hold all connections that the browser opens to the cloud
      isAsking = true;
      await refresh(id);
      isAsking = false;
    }, POLL_MS);
    onCleanup(() => {
      clearInterval(timer);
      polledTasks.delete(id);
    });
  });

  const { records, errors, savingIds, save } = mirror;
  return reactive({
    ...{ list, listError, current, cancelError, records, errors, savingIds },
    ...{ loadTasks, open, followSubmitted, refresh, cancel, save },
  });
}

export type VideoTasks = ReturnType<typeof useVideoTasks>;
