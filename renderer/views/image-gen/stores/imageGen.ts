import { defineStore } from 'pinia';
import { computed, ref, shallowRef, watch } from 'vue';
import { CLOUD_PROVIDER_ID } from '#common/cloud/modelKey';
import { messageOf } from '#common/errors';
import type {
  GenerateImagesOptions,
  ImageFailure,
  ImageGenProgressEvent,
  ListedGeneration,
} from '#common/records/imageGeneration';
import { onLoginEnd } from '#shell/cloud/token';
import { translateError } from '#shell/errorMessages';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { useNewest } from '#shell/stores/newest';
import { isInFlight, listGenerations, PAGE_SIZE } from '../generations';

/** Stands for a generation that is known only from its events. */
function placeholder(id: string): ListedGeneration {
  return {
    id,
    session_id: '',
    prompt: '',
    revised_prompt: '',
    model_provider_id: '',
    model_id: '',
    size: '',
    quality: '',
    result_path: '',
    result_url: '',
    status: 'generating',
    error: '',
    raw_request: '',
    created_at: new Date().toISOString(),
  };
}

const failed = ({ error, raw_request, result_url }: ImageFailure) =>
  ({ status: 'error', error, raw_request, result_url }) as const;

/** Field by field: a deep copy would copy the pictures too, and one of them may be a text of 20 MB. */
const copyOf = (options: GenerateImagesOptions): GenerateImagesOptions =>
  options.refImages ? { ...options, refImages: [...options.refImages] } : { ...options };

function refreshBalances(providerId: string) {
  if (providerId !== CLOUD_PROVIDER_ID) return;
  useCloudAuthStore()
    .refreshBalancesThrottled()
    .catch(() => {});
}

/** The history of everything that the application drew, and the jobs that wait to be drawn. It outlives its pages. */
export const useImageGenStore = defineStore('imageGen', () => {
  /** One page of finished pictures, the newest first */
  const items = shallowRef<ListedGeneration[]>([]);
  /** Running and failed ones, which stand above whatever page is shown */
  const inFlight = shallowRef<ListedGeneration[]>([]);
  const displayList = computed(() => [...inFlight.value, ...items.value]);
  const currentPage = ref(1);
  const total = ref(0);
  const isLoaded = ref(false);

  const isQueueRunning = ref(false);
  /** Of the latest job, which an earlier page may have begun */
  const progress = shallowRef<Pick<ImageGenProgressEvent, 'total' | 'completed' | 'type'>>();
  const generating = computed(() => isQueueRunning.value || progress.value !== undefined);
  const lastError = ref('');
  const queue = shallowRef<GenerateImagesOptions[]>([]);

  const listing = useNewest();
  async function fetchPage(page = 1) {
    await listing.run(listGenerations(page), (found) => {
      items.value = found.items;
      total.value = found.total;
      currentPage.value = page;
      isLoaded.value = true;
      dismissInFlight(found.items.map(({ id }) => id));
    });
  }

  /** One call, beside the queue */
  async function generate(options: GenerateImagesOptions) {
    lastError.value = '';
    try {
      const records = await api.imageGen.invoke('generate', { ...options, omitRefImages: true });
      refreshBalances(options.modelProviderId);
      return records;
    } catch (error) {
      lastError.value = translateError(messageOf(error));
      throw error;
    }
  }

  function enqueue(options: GenerateImagesOptions) {
    queue.value = [...queue.value, copyOf(options)];
    if (!isQueueRunning.value) void runQueue();
  }

  async function runQueue() {
    isQueueRunning.value = true;
    for (let job = queue.value[0]; job; job = queue.value[0]) {
      queue.value = queue.value.slice(1);
      progress.value = { total: job.batchCount ?? 1, completed: 0, type: 'start' };
      // A failure stands in `lastError`, and the queue goes on.
      await generate({ ...job, progressContext: { source: 'queue' } }).catch(() => {});
    }
    progress.value = undefined;
    isQueueRunning.value = false;
  }

  function clearQueue() {
    queue.value = [];
  }
  onLoginEnd(clearQueue);

  const hasId = (id: string) => (item: ListedGeneration) => item.id === id;

  function changeInFlight(id: string, change: Partial<ListedGeneration>) {
    const cards = inFlight.value.some(hasId(id)) ? inFlight.value : [placeholder(id), ...inFlight.value];
    inFlight.value = cards.map((card) => (card.id === id ? { ...card, ...change } : card));
  }

  function mergeCompleted(record: ListedGeneration) {
    const wasInFlight = inFlight.value.some(hasId(record.id));
    dismissInFlight([record.id]);
    if (items.value.some(hasId(record.id))) {
      items.value = items.value.map((item) => (item.id === record.id ? record : item));
      return;
    }
    if (currentPage.value === 1) items.value = [record, ...items.value].slice(0, PAGE_SIZE);
    if (wasInFlight) total.value += 1;
  }

  function onProgress(event: ImageGenProgressEvent) {
    const { type, completed, source } = event;
    if (source === 'queue') progress.value = type === 'done' ? undefined : { total: event.total, completed, type };
    if (type === 'generating') changeInFlight(event.genId, { status: 'generating' });
    if (type === 'error') changeInFlight(event.genId, failed(event));
    if (type !== 'completed') return;
    if (!event.generation) return dismissInFlight([event.genId]); // deleted while it was drawn
    const { ref_images, ...record } = event.generation;
    mergeCompleted(record);
    refreshBalances(record.model_provider_id);
  }

  // The queue goes on without its page: a job that failed meanwhile would have no card to tell why.
  const isShown = ref(false);
  watch(
    () => isShown.value || generating.value,
    (isFollowed, _, onCleanup) => isFollowed && onCleanup(api.imageGen.onProgress(onProgress)),
    { flush: 'sync' },
  );

  function listenProgress() {
    isShown.value = true;
    if (!isLoaded.value) void api.imageGen.invoke('repeatProgress'); // what was ordered before this page was loaded
  }

  function stopListenProgress() {
    isShown.value = false;
  }

  /** Finds out what became of the running cards while nobody was listening. */
  async function catchUp() {
    for (const { id } of inFlight.value.filter(isInFlight)) {
      const record = await api.imageGen.invoke('getGeneration', id);
      if (!inFlight.value.some(hasId(id))) continue;
      if (!record || record.status === 'done') dismissInFlight([id]);
      else if (record.status === 'error') changeInFlight(id, failed(record));
    }
  }

  /** Hides cards; their generations go on, and their records stay. */
  function dismissInFlight(ids: string[]) {
    inFlight.value = inFlight.value.filter(({ id }) => !ids.includes(id));
  }

  /** Takes out the cards of records that no longer exist. */
  function forget(ids: string[]) {
    const kept = items.value.filter(({ id }) => !ids.includes(id));
    total.value = Math.max(0, total.value - (items.value.length - kept.length));
    items.value = kept;
    dismissInFlight(ids);
  }

  async function deleteGenerations(ids: string[]) {
    await api.imageGen.invoke('deleteGenerations', [...ids]);
    forget(ids);
  }

  return {
    items,
    inFlight,
    displayList,
    currentPage,
    total,
    isLoaded,
    generating,
    progress,
    lastError,
    queue,
    fetchPage,
    generate,
    enqueue,
    clearQueue,
    listenProgress,
    stopListenProgress,
    catchUp,
    dismissInFlight,
    forget,
    deleteGenerations,
  };
});
