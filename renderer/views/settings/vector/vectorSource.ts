// Who embeds the documents: the cloud or a service of the user's own, as far as the account leaves a choice.
import { computed, ref, shallowRef, watch } from 'vue';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { tellFailure } from '#shell/tellFailure';

type VectorSource = 'cloud' | 'local';
type MismatchReport = Awaited<ReturnType<typeof api.vectorize.checkModelMismatch>>;
type EmbeddingGroup = NonNullable<MismatchReport['legacy']>[number];

export const SOURCE_LABELS = { cloud: '云端模型', local: '自定义配置' };
/**
 * What each mode dictates; undefined leaves the choice to the user.
 */
const ENFORCED = { 'local-only': 'local', 'cloud-locked': 'cloud', dual: undefined } as const;

/** "自定义 / text-embedding-3-small · 1536 维" */
function describeMeta(group?: EmbeddingGroup): string {
  if (!group) return '历史向量数据';
  const source = group.source === 'cloud' ? '云端' : group.source === 'local' ? '自定义' : '未知';
  return `${source} / ${group.model || '(旧版本未记录模型)'}${group.dim ? ` · ${group.dim} 维` : ''}`;
}

export function useVectorSource(hasCloudModels: () => boolean) {
  const account = useCloudAuthStore();
  const vectorMode = computed(() => {
    if (!account.isLoggedIn) return 'local-only';
    return account.permissions.allow_custom_embedding ? 'dual' : 'cloud-locked';
  });
  /** Unknown until the settings are loaded */
  const vectorSource = ref<VectorSource>();
  /** The switch that waits for the user's word, with what it would cost */
  const pendingSwitch = shallowRef<{ target: VectorSource; totalChunks: number; description: string }>();
  // Number of the newest question. An answer that carries an older number is dropped.
  let latest = 0;

  function switchTo(source: VectorSource) {
    // The new source shows at once, while the write is still under way. If the write fails, the
    // former one comes back only in dual mode, since an enforced mode may rule it out.
    const former = vectorSource.value;
    vectorSource.value = source;
    pendingSwitch.value = undefined;
    api.settings.invoke('set', 'vector_source', source).catch((error) => {
      if (vectorMode.value === 'dual') vectorSource.value = former;
      tellFailure('保存设置失败')(error);
    });
  }

  function enforceMode() {
    latest++; // a question that was asked under other rights no longer holds
    pendingSwitch.value = undefined;
    const enforced = ENFORCED[vectorMode.value];
    // While the source is still undefined, a change of rights writes nothing; takeStored enforces
    // the mode once it has a value.
    if (enforced && vectorSource.value && vectorSource.value !== enforced) switchTo(enforced);
  }
  watch(vectorMode, enforceMode);

  function takeStored(stored = '') {
    const source = stored.trim();
    // A stored 'cloud' is taken as it is even when logged out, and enforceMode then switches to
    // 'local' and saves that. An empty value becomes 'local' straight away, so nothing is written.
    vectorSource.value = source === 'cloud' || source === 'local' ? source : (ENFORCED[vectorMode.value] ?? 'local');
    enforceMode();
  }

  async function requestSwitchSource(target?: VectorSource) {
    // Counted before the early returns, so choosing the current source again also cancels a check
    // that is still running.
    const request = ++latest;
    if (!target || target === vectorSource.value) return;
    if (target === 'cloud' && !hasCloudModels()) return switchTo(target);
    // A failed check counts as no report, and the switch then goes ahead without asking, just as
    // with zero chunks.
    const report = await api.vectorize.checkModelMismatch().catch(() => undefined);
    if (request !== latest) return;
    if (!report?.totalChunks) return switchTo(target);
    pendingSwitch.value = { target, totalChunks: report.totalChunks, description: describeMeta(report.legacy?.[0]) };
  }

  return { vectorMode, vectorSource, pendingSwitch, takeStored, requestSwitchSource, switchTo };
}
