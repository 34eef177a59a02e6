import { computed, reactive, watch } from 'vue';
import type { MattingCloudQuota } from '#common/cloud/gateway';
import { numberOf } from '#common/loose';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { useLowBalance } from '#shell/widgets/lowBalance';
import { useMattingStore } from '../mattingStore';
import { usePendingImages } from './pendingImages';
import { useMattingRun } from './run';

/** Only what the cloud says outright holds a run back; a flag that it leaves out does not. */
function refusalOf(quota: MattingCloudQuota): string {
  const [used, limit] = [numberOf(quota.used_this_month), numberOf(quota.image_matting_quota_per_month)];
  if (quota.matting_enabled === false) return '抠图服务暂未启用，请稍后再试';
  if (quota.allow_image_matting === false) return '当前账号未开通 AI 抠图';
  return limit > 0 && used >= limit ? `本月配额已用完（${used} / ${limit}）` : '';
}

export type Queue = ReturnType<typeof useQueue>;

/** The pictures that are chosen on the page, and those of the run that it finds going on. */
export function useQueue() {
  const store = useMattingStore();
  const account = useCloudAuthStore();
  const run = useMattingRun();
  const pending = usePendingImages(run.images);
  const { pendingFiles, addPending, removePending } = pending;
  const { lowBalance, ensureBalance } = useLowBalance();

  const isRunning = computed(() => run.images.length > 0);
  const isCloud = computed(() => store.destination.source === 'cloud');
  /** Price and limits play no part for an own account. */
  const quota = computed(() => (isCloud.value ? store.cloudQuota : null));
  const estimate = computed(() => numberOf(quota.value?.credit_per_call) * pendingFiles.value.length);

  const runDisabledReason = computed(() => {
    if (isRunning.value) return '任务进行中…';
    if (!pendingFiles.value.length) return '请先选择图片';
    return quota.value ? refusalOf(quota.value) : '';
  });

  watch(
    () => run.images,
    (_images, done) => removePending(done),
  );

  async function runQueue() {
    if (runDisabledReason.value) return;
    const available = numberOf(quota.value?.current_credit_balance ?? account.availableBalance('credit'));
    if (!ensureBalance(available, estimate.value)) return;
    await run.start(pendingFiles.value);
    if (!isCloud.value) return;
    void store.fetchCloudQuota();
    account.refreshBalancesThrottled().catch(() => {}); // the next refresh brings them
  }

  /** During a run the picture waits for the next one, also when this run has just cut it out. */
  function retry(sourcePath: string) {
    removePending(run.images.slice(0, run.progress - 1).filter(({ path }) => path === sourcePath));
    addPending([sourcePath]);
    return runQueue();
  }

  return reactive({
    ...pending,
    isRunning,
    lowBalance,
    quota,
    estimate,
    runDisabledReason,
    runQueue,
    retry,
  });
}
