import { defineStore } from 'pinia';
import { computed, ref } from 'vue';
import { messageOf } from '#common/errors';
import { IMAGE_PROMPT_MAX_LENGTH } from '#common/pictures/imagePrompt';
import { DEFAULT_QUALITY_ID, DEFAULT_TIER_ID } from '#common/pictures/imageSize';
import { severalAtATime } from '#common/queues';
import type { ImageGeneration } from '#common/records/imageGeneration';
import { currentLogin } from '#shell/cloud/token';
import { showToast } from '#shell/controls/overlays/toast';
import { recordUsage } from '#shell/models/modelUsageHints';
import { useImageGenStore } from './imageGen';
import { newModelChoices } from './modelChoices';

export const MAX_CONCURRENCY = 10;

/** One photo on its way through the batch's prompt */
export interface BatchTask {
  id: string;
  refImage: string;
  /** Blank: the default prompt */
  customPrompt: string;
  /** Empty: the default size */
  customSize: string;
  status: 'pending' | 'generating' | 'done' | 'error';
  error: string;
  /** Where the service keeps a picture that could not be fetched */
  resultUrl: string;
  resultPath: string | null;
  genId: string | null;
  /** Its own settings are open. */
  expanded: boolean;
}

const isDone = (task: BatchTask) => task.status === 'done';

/** The form and the tasks of "批量生图". A run goes on when the user leaves the page. */
export const useBatchGenFormStore = defineStore('batchGenForm', () => {
  const models = newModelChoices();
  const { selectedProviderId, selectedModelId } = models;
  const defaultPrompt = ref('');
  const defaultSize = ref('1:1');
  const defaultTier = ref(DEFAULT_TIER_ID);
  const concurrency = ref(2);
  const batchRunning = ref(false);
  const tasks = ref<BatchTask[]>([]);
  let taskIdCounter = 0;

  const promptOf = (task: BatchTask) => task.customPrompt.trim() || defaultPrompt.value.trim();
  const sizeOf = (task: BatchTask) => task.customSize || defaultSize.value;
  const fits = (prompt: string) => prompt.length <= IMAGE_PROMPT_MAX_LENGTH;

  const completedCount = computed(() => tasks.value.filter((task) => isDone(task) || task.status === 'error').length);
  const canRun = computed(() => Boolean(!batchRunning.value && selectedProviderId.value && selectedModelId.value));
  const canStart = computed(
    () =>
      canRun.value &&
      tasks.value.length > 0 &&
      fits(defaultPrompt.value) &&
      tasks.value.every((task) => promptOf(task) && fits(task.customPrompt)),
  );

  function addTask(refImage: string) {
    tasks.value.push({
      id: `batch-${++taskIdCounter}`,
      refImage,
      customPrompt: '',
      customSize: '',
      status: 'pending',
      error: '',
      resultUrl: '',
      resultPath: null,
      genId: null,
      expanded: false,
    });
  }

  function removeTask(task: BatchTask) {
    tasks.value = tasks.value.filter(({ id }) => id !== task.id);
  }

  function clearAll() {
    tasks.value = [];
  }

  /** With the form as it is now, not as it was when the run began. It never rejects. */
  async function runOne(task: BatchTask) {
    task.status = 'generating';
    task.error = '';
    task.resultUrl = '';
    try {
      const [record] = await useImageGenStore().generate({
        prompt: promptOf(task),
        refImages: [task.refImage],
        modelProviderId: selectedProviderId.value,
        modelId: selectedModelId.value,
        size: sizeOf(task),
        tierId: defaultTier.value,
        quality: DEFAULT_QUALITY_ID,
        batchCount: 1,
      });
      task.genId = record?.id ?? null;
      task.resultUrl = record?.result_url ?? '';
      if (record?.status !== 'done' || !record.result_path) throw new Error(record?.error);
      task.resultPath = record.result_path;
      task.status = 'done';
    } catch (error) {
      task.error = messageOf(error, '生成失败');
      task.status = 'error';
    }
  }

  // What a lost login had failed may still come, once its account is back.
  api.imageGen.onProgress((event) => {
    if (event.type !== 'completed' || !event.generation) return;
    const { id, result_path: resultPath } = event.generation;
    const late = tasks.value.find(({ genId, status }) => genId === id && status === 'error');
    if (late) Object.assign(late, { status: 'done', error: '', resultPath });
  });

  function showEdit({ id, result_path }: ImageGeneration) {
    for (const task of tasks.value) if (task.genId === id) task.resultPath = result_path;
  }

  async function run(queue: BatchTask[]) {
    batchRunning.value = true;
    for (const task of queue) Object.assign(task, { status: 'pending', error: '' });
    const login = currentLogin();
    await severalAtATime(queue, Math.min(concurrency.value, MAX_CONCURRENCY), async (task) => {
      if (login === currentLogin()) await runOne(task);
    });
    batchRunning.value = false;
  }

  const rememberModel = () => void recordUsage('image', selectedProviderId.value, selectedModelId.value);

  /** Runs what is unfinished. Tasks that are added meanwhile wait for the next start. */
  async function startAll() {
    if (!canStart.value) return;
    const unfinished = tasks.value.filter((task) => !isDone(task));
    if (!unfinished.length) return showToast('全部已完成。要重新生成，请移除图片后再次添加');
    await run(unfinished);
    if (tasks.value.some(isDone)) rememberModel();
  }

  async function retryTask(task: BatchTask) {
    // While the question stood open, the task may have been removed, or finished by a run.
    if (!canRun.value || isDone(task) || !tasks.value.includes(task)) return;
    await run([task]);
    if (isDone(task)) rememberModel();
  }

  return {
    ...models,
    defaultPrompt,
    defaultSize,
    defaultTier,
    concurrency,
    batchRunning,
    tasks,
    completedCount,
    canRun,
    canStart,
    promptOf,
    sizeOf,
    addTask,
    removeTask,
    clearAll,
    startAll,
    retryTask,
    showEdit,
  };
});
