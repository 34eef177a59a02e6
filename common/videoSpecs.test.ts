/*
 * Checks which choices a video model offers, which price a selection is billed by, and how a
 * selection is fitted to another model. The models are built from partial prices plus fixed lists
 * of supported values, so each test names only the fields that matter to it.
 */
import { expect, test } from 'vitest';
import type { VideoCatalogModel, VideoSku } from './cloud/video';
import {
  aspectRatioOptions,
  durationOptions,
  matchSku,
  modeOptions,
  NO_SELECTION,
  normalizeSelection,
} from './videoSpecs';

function modelWith(...skus: Partial<VideoSku>[]) {
  // Untidy on purpose: the lengths must come out as 4 and 8, as numbers in ascending order without
  // 'x', and the ratios without the blank and the repeat.
  const supported = { supported_durations: ['8', 4, 'x'], supported_aspect_ratios: ['1:1', '', '9:16', '1:1'] };
  return { ...supported, skus: skus.map((sku, place) => ({ sku_key: `sku${place}`, ...sku })) } as VideoCatalogModel;
}

test('choices come from the prices only where every one of them names the field', () => {
  // All three prices name a mode and a length, so these come from the prices. The second has a
  // blank ratio, so the ratios come from the supported list instead.
  const model = modelWith(
    { mode: 'fast', duration_seconds: 10, aspect_ratio: '16:9' },
    { mode: 'standard', duration_seconds: 5, aspect_ratio: '' },
    { mode: 'fast', duration_seconds: 10, aspect_ratio: '4:3' },
  );
  expect(modeOptions(model)).toEqual(['fast', 'standard']);
  expect(durationOptions(model)).toEqual([5, 10]);
  expect(aspectRatioOptions(model)).toEqual(['1:1', '9:16']);
  // A length of 0 leaves the price open, so the 5 beside it does not restrict the choice.
  expect(durationOptions(modelWith({ duration_seconds: 5 }, { duration_seconds: 0 }))).toEqual([4, 8]);
  expect(durationOptions(modelWith())).toEqual([4, 8]);
});

test.each([
  { why: 'the one with the chosen length', skus: [{ duration_seconds: 5 }, { duration_seconds: 10 }], key: 'sku1' },
  { why: 'an open one before a closer one', skus: [{ duration_seconds: 0 }, { duration_seconds: 10 }], key: 'sku0' },
  { why: 'none that fixes what is not chosen', skus: [{ aspect_ratio: '16:9' }, { resolution: '720p' }] },
  { why: 'none of another mode', skus: [{ mode: 'fast' }] },
])('bills $why', ({ skus, key }) => {
  // A field that a price leaves out fits any choice, but one that it fixes does not fit an empty
  // choice. Rows without a key expect no price at all.
  expect(matchSku(modelWith(...skus), { ...NO_SELECTION, mode: 'standard', duration: 10 })?.sku_key).toBe(key);
});

test('a selection keeps what the model offers and takes its first choice for the rest', () => {
  // The length 8 is offered and stays. The mode gives way to the only one priced, the ratio to the
  // first supported one, and '4k' to an empty text because no resolutions are offered.
  const selection = { mode: 'fast', duration: 8, resolution: '4k', aspect_ratio: '' };
  const fitted = { mode: 'standard', duration: 8, resolution: '', aspect_ratio: '1:1' };
  expect(normalizeSelection(modelWith({ mode: 'standard' }), selection)).toEqual(fitted);
  expect(normalizeSelection(undefined, selection)).toEqual(NO_SELECTION);
});
