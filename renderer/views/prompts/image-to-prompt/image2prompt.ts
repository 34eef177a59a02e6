import { defineStore } from 'pinia';
import { computed, ref, shallowRef, watch } from 'vue';
import { messageOf } from '#common/errors';
import { severalAtATime } from '#common/queues';
import { currentLogin } from '#shell/cloud/token';
import { showToast } from '#shell/controls/overlays/toast';
import { translateError } from '#shell/errorMessages';
import { ANSWER_UNUSED } from '#shell/models/instructModel';
import { readPicture } from '#shell/pictures/images';
import { getSystemPrompt, getUserPrompt, isPresetText } from '#shell/pictures/imageToPrompt';
import { reducePicture } from '#shell/pictures/pictureWorker';
import { storeSetting } from '#shell/storage';
import { useNewest } from '#shell/stores/newest';
import { askAboutPicture } from '../askModel';
import { loadModelsAndSettings, useReversalChoices } from '../storedChoices';

export const MAX_TASKS = 20;
const PICTURE_LIMITS = { maxSize: 1280, quality: 0.85 };
const DEFAULT_CONCURRENCY = 2;

export interface Image2PromptTask {
  id: string;
  /** A JPEG as data URL: the thumbnail, and what the model sees */
  image: string;
  name: string;
  status: 'pending' | 'running' | 'done' | 'error';
  result: string;
  error: string;
}

const isWaiting = ({ status }: Image2PromptTask) => status === 'pending' || status === 'error';

/** Pictures and their prompts. Calls outlive the page, and so does what they bring. */
export const useImage2PromptStore = defineStore('image2prompt', () => {
  const { vision, outputLang, stylePreset, restore } = useReversalChoices();
  const { loading: isLoading, run: load } = useNewest();
  const systemPrompt = ref('');
  const concurrency = ref(DEFAULT_CONCURRENCY);
  const tasks = shallowRef<Image2PromptTask[]>([]);
  let idCounter = 0;

  const hasModel = computed(() => Boolean(vision.providerId && vision.modelId));
  const isFull = computed(() => tasks.value.length >= MAX_TASKS);
  const canRunAll = computed(() => hasModel.value && tasks.value.some(isWaiting));
  const presetText = computed(() => getSystemPrompt(stylePreset.value, outputLang.value));

  function resetSystemPrompt() {
    systemPrompt.value = presetText.value;
  }

  watch(presetText, () => {
    if (!systemPrompt.value || isPresetText(systemPrompt.value)) resetSystemPrompt();
  });
  watch(concurrency, (count) => storeSetting('i2p_concurrency', String(count)));

  async function loadChoices() {
    await load(loadModelsAndSettings(), (settings) => {
      restore(settings);
      if (settings.i2p_concurrency) concurrency.value = Number(settings.i2p_concurrency) || DEFAULT_CONCURRENCY;
      resetSystemPrompt();
    });
  }

  function hasRoom() {
    if (isFull.value) showToast(`最多支持 ${MAX_TASKS} 张图片`, { kind: 'warning' });
    return !isFull.value;
  }

  /** Fails at the first file that holds no picture; those before it stay. */
  async function addImages(paths: string[]) {
    for (const path of paths) {
      if (!hasRoom()) return;
      const { name, source } = await readPicture(path, PICTURE_LIMITS.maxSize);
      const { dataUri: image } = await reducePicture(source, 'image/jpeg', PICTURE_LIMITS);
      if (!hasRoom()) return; // another choice may be coming in beside this one
      tasks.value = [
        ...tasks.value,
        { id: `i2p-${++idCounter}`, image, name, status: 'pending', result: '', error: '' },
      ];
    }
  }

  /** By its id, since it may have been removed or edited while a call was out. */
  function changeTask(id: string, change: Partial<Image2PromptTask>) {
    tasks.value = tasks.value.map((task) => (task.id === id ? { ...task, ...change } : task));
  }

  async function runOne({ id, image, result: before }: Image2PromptTask) {
    if (!hasModel.value) return showToast('请先选择视觉模型', { kind: 'warning' });
    changeTask(id, { status: 'running', error: '' });
    try {
      const instruction = systemPrompt.value.trim() || presetText.value;
      const result = await askAboutPicture(vision, { instruction, text: getUserPrompt(outputLang.value), image });
      const wasEdited = tasks.value.some((task) => task.id === id && task.result !== before);
      changeTask(id, { status: 'done', ...(wasEdited ? { error: ANSWER_UNUSED } : { result }) });
    } catch (error) {
      changeTask(id, { status: 'error', error: translateError(messageOf(error, '反推失败')) });
    }
  }

  async function runAll() {
    const queue = tasks.value.filter(isWaiting).map(({ id }) => id);
    const login = currentLogin();
    await severalAtATime(queue, concurrency.value, async (id) => {
      // A batch of an earlier visit may still be running, and nobody is to pay for a picture twice.
      const task = tasks.value.find((each) => each.id === id);
      if (task && isWaiting(task) && login === currentLogin()) await runOne(task);
    });
  }

  function removeTask(id: string) {
    tasks.value = tasks.value.filter((task) => task.id !== id);
  }

  function clearTasks() {
    tasks.value = [];
  }

  return {
    vision,
    outputLang,
    stylePreset,
    systemPrompt,
    concurrency,
    tasks,
    isLoading,
    hasModel,
    isFull,
    canRunAll,
    loadChoices,
    resetSystemPrompt,
    addImages,
    changeTask,
    removeTask,
    clearTasks,
    runOne,
    runAll,
  };
});
