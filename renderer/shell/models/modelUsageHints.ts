// Which models were used last for what. Pickers offer them first, also after a restart.

import { shallowRef } from 'vue';
import { CLOUD_PROVIDER_ID } from '#common/cloud/modelKey';
import { useCloudAuthStore } from '../stores/cloudAuth';
import type { ModelCapability } from './modelCapabilities';

const SETTING = 'model_usage_hints';
const MAX_PER_CAP = 20;

/** For each capability "<provider id>::<model>", the latest first */
type ModelUsageHints = Partial<Record<ModelCapability, string[]>>;

const hints = shallowRef<ModelUsageHints>();
let loading: Promise<void> | undefined;

function readHints(text: string | null): ModelUsageHints {
  const stored: unknown = JSON.parse(text || '{}');
  if (typeof stored !== 'object' || stored === null) return {};
  const lists = Object.entries(stored).filter(([, list]) => Array.isArray(list));
  return Object.fromEntries(lists.map(([cap, list]) => [cap, list.filter((key: unknown) => typeof key === 'string')]));
}

export function warmHintsCache(): Promise<void> {
  loading ??= api.settings
    .invoke('get', SETTING)
    .then(readHints)
    .catch(() => ({}))
    .then((stored) => {
      hints.value = stored;
    });
  return loading;
}

const prefixOf = (providerId: string) => `${providerId}::`;

/** The models of a provider that were used for a capability, the latest first; none until the hints are loaded. */
export function getHintsSync(capability: ModelCapability, providerId: string): string[] {
  const prefix = prefixOf(providerId);
  const keys = (providerId && hints.value?.[capability]) || [];
  return keys.filter((key) => key.startsWith(prefix)).map((key) => key.slice(prefix.length));
}

export async function recordUsage(capability: ModelCapability, providerId: string, model: string): Promise<void> {
  if (!providerId || !model) return;
  await warmHintsCache();
  const used = prefixOf(providerId) + model;
  const others = (hints.value?.[capability] ?? []).filter((key) => key !== used);
  hints.value = { ...hints.value, [capability]: [used, ...others].slice(0, MAX_PER_CAP) };
  const stored = api.settings.invoke('set', SETTING, JSON.stringify(hints.value)).catch(() => {}); // a hint is no more
  if (providerId === CLOUD_PROVIDER_ID) {
    useCloudAuthStore()
      .refreshBalancesThrottled()
      .catch(() => {});
  }
  await stored;
}
