/*
 * Checks which configuration error is found and what the banner then says. The table feeds
 * `findConfigError` directly; the other tests hand `bannerFor` a mismatch report and look at its
 * text or its link.
 */
import { expect, test } from 'vitest';
import { bannerFor, findConfigError } from './advice';

// A row without `error` expects undefined. The space in ' cloud' shows that the source is trimmed,
// and the row without `cloudModels` that an unread list is not taken for an empty one.
test.each<Parameters<typeof findConfigError>[0] & { error?: string }>([
  { settings: {}, mustUseCloud: false, error: 'NOT_CONFIGURED' },
  { settings: { vector_api_base: 'http://a' }, cloudModels: [], mustUseCloud: false },
  { settings: { vector_api_base: 'http://a' }, cloudModels: [], mustUseCloud: true, error: 'NO_CLOUD_MODEL' },
  { settings: { vector_source: ' cloud' }, cloudModels: [{}], mustUseCloud: false },
  { settings: { vector_source: 'cloud' }, mustUseCloud: false },
  { cloudModels: [], mustUseCloud: true },
])('$settings with the cloud models $cloudModels gives $error', ({ error, ...configuration }) => {
  expect(findConfigError(configuration)).toBe(error);
});

test('of several models the banner names one that is not in use', () => {
  const group = { dim: 2, source: 'local', chunk_count: 1 };
  const report = {
    mismatch: true,
    reason: 'multiple_models' as const,
    current: { model: 'bge', source: 'local' as const },
    legacy: ['bge', 'old'].map((model) => ({ ...group, model })),
    totalChunks: 2,
  };
  // 'bge' equals the current model in name and source, so the second entry is the one described.
  expect(bannerFor(undefined, report)?.detail).toContain('旧数据使用 local / old (2 维)，当前生效 local / bge');
});

test('vectors of unknown origin are named so, unless nothing can be embedded at all', () => {
  const report = {
    mismatch: true,
    reason: 'model_changed' as const,
    current: { model: 'bge', source: 'local' as const },
    legacy: [{ model: '', dim: 0, source: '', chunk_count: 1 }],
    totalChunks: 1,
  };
  expect(bannerFor(undefined, report)?.detail).toBe(
    '旧数据使用 未知 / 旧版本未记录，当前生效 local / bge。向量空间不兼容，需重向量化后才能召回',
  );
  // The same report is passed again, but the configuration error wins and brings its own link.
  expect(bannerFor('NO_CLOUD_MODEL', report)?.wayOut?.to).toBe('/plans-store');
});
