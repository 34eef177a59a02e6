// What stands in the way of embedding, in words, and where it is mended.
import type { EmbeddingMismatchReport, VectorizeProgress } from '#common/records/knowledge';
import type { Settings } from '#common/records/settings';

export type ConfigError = 'NO_CLOUD_MODEL' | 'NOT_CONFIGURED';

interface WayOut {
  to: string;
  label: string;
}

interface Banner {
  title: string;
  detail: string;
  kind: 'error' | 'neutral' | 'warning';
  /** Without one, the vectors have to be made anew. */
  wayOut?: WayOut;
}

const PURCHASE: WayOut = { to: '/plans-store', label: '购买套餐 →' };
const SETTINGS: WayOut = { to: '/settings', label: '去设置 →' };

/**
 * A short hint for each error; the record type makes the compiler demand an entry for every new
 * `ConfigError`.
 */
export const ACTION_HINTS: Record<ConfigError, string> = {
  NO_CLOUD_MODEL: '套餐未包含向量模型，请先购买',
  NOT_CONFIGURED: '请先在设置中配置向量服务',
};

const CONFIG_BANNERS: Record<ConfigError, Banner> = {
  NO_CLOUD_MODEL: {
    title: '您的套餐未包含向量模型',
    detail: '购买含向量模型的套餐后可使用云端向量服务',
    kind: 'error',
    wayOut: PURCHASE,
  },
  NOT_CONFIGURED: {
    title: '向量服务未配置',
    detail: '请在设置中填入本地向量服务的 API 地址与密钥',
    kind: 'neutral',
    wayOut: SETTINGS,
  },
};

interface Configuration {
  /** Each of these two is missing when it could not be read, which is no reason to refuse a run. */
  settings?: Settings;
  cloudModels?: unknown[];
  mustUseCloud: boolean;
}

export function findConfigError({ settings, cloudModels, mustUseCloud }: Configuration): ConfigError | undefined {
  if (!settings) return undefined;
  // Whoever must use the cloud is judged by its models alone, so a local address in the settings
  // does not help.
  if (mustUseCloud || settings.vector_source?.trim() === 'cloud') {
    // Just a list that was read and is empty counts as an error; for a missing one the length is
    // undefined, not 0.
    return cloudModels?.length === 0 ? 'NO_CLOUD_MODEL' : undefined;
  }
  return settings.vector_api_base ? undefined : 'NOT_CONFIGURED';
}

export function bannerFor(configError?: ConfigError, report?: EmbeddingMismatchReport): Banner | undefined {
  // Comes before the mismatch, since vectors cannot be made anew while embedding itself is not
  // possible.
  if (configError) return CONFIG_BANNERS[configError];
  return report?.mismatch ? { title: '向量模型已变更', detail: describeMismatch(report), kind: 'warning' } : undefined;
}

function describeMismatch({ legacy = [], current }: EmbeddingMismatchReport): string {
  // Without `current` the first comparison is already true, so `current.source` is not read then.
  const isOther = ({ model, source }: { model: string; source: string }) =>
    model !== current?.model || source !== current.source;
  // If all stored groups match the current model and source, the first one is described. An empty
  // list leads to the general sentence below.
  const stored = legacy.find(isOther) ?? legacy[0];
  if (!stored || !current) return '检测到向量模型变更，需重向量化后才能召回';
  // Empty strings and a dimension of 0 mean not recorded: they give '未知 / 旧版本未记录' with no bracket,
  // while 'local', 'old' and 2 give 'local / old (2 维)'.
  const before = `${stored.source || '未知'} / ${stored.model || '旧版本未记录'}${stored.dim > 0 ? ` (${stored.dim} 维)` : ''}`;
  return `旧数据使用 ${before}，当前生效 ${current.source} / ${current.model}。向量空间不兼容，需重向量化后才能召回`;
}

/**
 * Turns the error code of a run into a link. No progress, no code or an unlisted code gives
 * undefined.
 */
export function wayOutOf(progress: VectorizeProgress | null): WayOut | undefined {
  const code = progress?.errorCode ?? '';
  if (code === 'NOT_CONFIGURED') return SETTINGS;
  return ['INSUFFICIENT_BALANCE', 'NO_CLOUD_MODEL', 'UNAUTHORIZED'].includes(code) ? PURCHASE : undefined;
}
