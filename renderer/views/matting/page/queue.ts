import { computed, reactive, ref, shallowRef } from 'vue';
import type { MattingCloudQuota } from '#common/cloud/gateway';
import { numberOf } from '#common/loose';
import { currentLogin } from '#shell/cloud/token';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { useLowBalance } from '#shell/widgets/lowBalance';
import { useMattingStore } from '../mattingStore';
import { type PendingImage, usePendingImages } from './pendingImages';

/** Only what the cloud says outright holds a run back; a flag that it leaves out does not. */
function refusalOf(quota: MattingCloudQuota): string {
  const [used, limit] = [numberOf(quota.used_this_month), numberOf(quota.image_matting_quota_per_month)];
  if (quota.matting_enabled === false) return '抠图服务暂未启用，请稍后再试';
  if (quota.allow_image_matting === false) return '当前账号未开通 AI 抠图';
  return limit > 0 && used >= limit ? `本月配额已用完（${used} / ${limit}）` : '';
}

export type Queue = ReturnType<typeof useQueue>;

/** The pending pictures and their run, one after the other. A run goes on to its end when the page is left. */
export function useQueue() {
  const store = useMattingStore();
  const account = useCloudAuthStore();
  const pending = usePendingImages();
  const { pendingFiles, addPending, removePending } = pending;

  /** What the run took when it began; empty between runs */
  const runImages = shallowRef<PendingImage[]>([]);
  /** The picture at hand, from 1 */
  const runProgress = ref(0);
  const isCancelled = ref(false);
  const { lowBalance, ensureBalance } = useLowBalance();

  const isRunning = computed(() => runImages.value.length > 0);
  const isCloud = computed(() => store.destination.source === 'cloud');
  /** Price and limits play no part for an own account. */
  const quota = computed(() => (isCloud.value ? store.cloudQuota : null));
  const estimate = computed(() => numberOf(quota.value?.credit_per_call) * pendingFiles.value.length);

  const runDisabledReason = computed(() => {
    if (isRunning.value) return '任务进行中…';
    if (!pendingFiles.value.length) return '请先选择图片';
    return quota.value ? refusalOf(quota.value) : '';
  });

  async function cutOut({ path }: PendingImage) {
    try {
      await store.segment({ localPath: path, ...store.destination, addToGallery: true });
    } catch (error) {
      console.error('[Matting] task failed:', path, error); // its row says so, and the others run on
    }
  }

  async function runQueue() {
    if (runDisabledReason.value) return;
    const available = numberOf(quota.value?.current_credit_balance ?? account.availableBalance('credit'));
    if (!ensureBalance(available, estimate.value)) return;
    isCancelled.value = false;
    runImages.value = pendingFiles.value;
    const login = currentLogin();
    for (const [index, image] of runImages.value.entries()) {
      if (isCancelled.value || login !== currentLogin()) break;
      runProgress.value = index + 1;
      await cutOut(image);
    }
    removePending(runImages.value);
    runImages.value = [];
    if (!isCloud.value) return;
    void store.fetchCloudQuota();
    account.refreshBalancesThrottled().catch(() => {}); // the next refresh brings them
  }

  function cancelRun() {
    isCancelled.value = true;
  }

  /** During a run the picture waits for the next one, also when this run has just cut it out. */
  function retry(sourcePath: string) {
    removePending(runImages.value.slice(0, runProgress.value - 1).filter(({ path }) => path === sourcePath));
    addPending([sourcePath]);
    return runQueue();
  }

  return reactive({
    ...pending,
    runImages,
    runProgress,
    isRunning,
    isCancelled,
    lowBalance,
    quota,
    estimate,
    runDisabledReason,
    runQueue,
    cancelRun,
    retry,
  });
}
