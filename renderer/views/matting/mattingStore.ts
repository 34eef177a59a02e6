import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import type { MattingCloudQuota } from '#common/cloud/gateway';
import { messageOf } from '#common/errors';
import type {
  MattingProviderInput,
  MattingProviderSummary,
  MattingSegmentInput,
  MattingSegmentResult,
  MattingSource,
} from '#common/records/matting';
import { onLoginEnd } from '#shell/cloud/token';
import { translateError } from '#shell/errorMessages';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { useNewest } from '#shell/stores/newest';

/** A run of the cut-out page. Its `id` is a placeholder until the run has ended, and then the task's. */
export interface MattingTaskEntry extends Omit<MattingSegmentResult, 'taskId' | 'status'> {
  id: string;
  sourcePath: string;
  source: MattingSource;
  providerId?: string;
  status: 'uploading' | 'downloading' | MattingSegmentResult['status'];
  startedAt: number;
}

/** The user's own segmentation accounts, the cloud's quota, and the page's runs since the application was opened. */
export const useMattingStore = defineStore('matting', () => {
  const account = useCloudAuthStore();
  const providers = shallowRef<MattingProviderSummary[]>([]);
  /** Null while it is not known */
  const cloudQuota = shallowRef<MattingCloudQuota | null>(null);
  /** The newest first */
  const tasks = ref<MattingTaskEntry[]>([]);

  const defaultProvider = computed(() => providers.value.find(({ is_default }) => is_default) ?? providers.value[0]);

  /** Where a picture goes now: to the default account for whoever has one and may use it, else to the cloud. */
  const destination = computed<Pick<MattingSegmentInput, 'source' | 'providerId'>>(() =>
    account.permissions.allow_custom_matting_provider && defaultProvider.value
      ? { source: 'custom', providerId: defaultProvider.value.id }
      : { source: 'cloud' },
  );

  async function loadProviders() {
    providers.value = await api.matting.invoke('listProviders');
  }

  async function thenReload<Answer>(change: Promise<Answer>): Promise<Answer> {
    const answer = await change;
    await loadProviders();
    return answer;
  }

  const createProvider = (data: MattingProviderInput) => thenReload(api.matting.invoke('createProvider', data));
  const updateProvider = (id: string, data: Partial<MattingProviderInput>) =>
    thenReload(api.matting.invoke('updateProvider', id, data));
  const testProvider = (id: string, imagePath: string) => thenReload(api.matting.invoke('testProvider', id, imagePath));

  async function deleteProvider(id: string) {
    await thenReload(api.matting.invoke('deleteProvider', id));
  }

  const quotaRequests = useNewest();

  async function fetchCloudQuota() {
    const asked = api.matting.invoke('fetchCloudQuota').catch(() => null);
    await quotaRequests.run(asked, (quota) => {
      cloudQuota.value = quota;
    });
  }

  onLoginEnd(() => {
    quotaRequests.drop();
    cloudQuota.value = null;
  });

  function updateTask(id: string, patch: Partial<MattingTaskEntry>) {
    const entry = tasks.value.find((each) => each.id === id);
    if (entry) Object.assign(entry, patch);
  }

  function removeTask(id: string) {
    tasks.value = tasks.value.filter((each) => each.id !== id);
  }

  /** What a lost login had failed may still come, once its account is back. */
  async function takeLateResult(id: string) {
    if (!tasks.value.some((each) => each.id === id)) return;
    const task = await api.matting.invoke('getTask', id);
    if (task?.status !== 'completed') return;
    updateTask(id, { status: 'completed', resultPath: task.result_path, elapsedMs: task.elapsed_ms, error: undefined });
  }

  // Every run of the application reports here; those of this page carry the id of an entry until they have ended.
  api.matting.onProgress(({ clientId = '', taskId, phase }) => {
    if (phase === 'done') void takeLateResult(taskId);
    else updateTask(clientId, { status: phase });
  });

  /** A run that fails is an answer like any other; one that cannot start fails its entry and this call. */
  async function segment(input: MattingSegmentInput): Promise<MattingTaskEntry> {
    const { localPath: sourcePath, source, providerId } = input;
    const id = `pending-${crypto.randomUUID()}`;
    const entry: MattingTaskEntry = { id, sourcePath, source, providerId, status: 'uploading', startedAt: Date.now() };
    tasks.value.unshift(entry);
    try {
      const { taskId, error, ...outcome } = await api.matting.invoke('segment', { ...input, clientId: id });
      updateTask(id, { id: taskId, ...outcome, error: error && translateError(error) });
    } catch (error) {
      updateTask(id, { status: 'failed', error: translateError(messageOf(error)) });
      throw error;
    }
    if (source === 'cloud') account.refreshBalancesThrottled().catch(() => {}); // the next refresh brings them
    return entry;
  }

  return {
    providers,
    cloudQuota,
    tasks,
    defaultProvider,
    destination,
    loadProviders,
    createProvider,
    updateProvider,
    deleteProvider,
    testProvider,
    fetchCloudQuota,
    segment,
    updateTask,
    removeTask,
  };
});
