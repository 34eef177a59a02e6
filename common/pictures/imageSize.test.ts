/*
 * Runs size values through the resolver for five kinds of target and compares compact texts, in
 * which "!" marks an adjusted size. Further cases cover typed sizes, refused values, and the
 * choice of tier and quality. The expected pixels follow from the tiers, limits and rounding in
 * imageSize.ts, so a change there has to be worked out again here.
 */
import { expect, test } from 'vitest';
import {
  ensureValidQuality,
  ensureValidTierIdForSize,
  formatSizeForDisplay,
  getAvailableResolutionTiers,
  isValidSizeValue,
  resolveSizeToPixelsDetailed,
} from './imageSize';

const NO_MODEL = {};
/**
 * An unknown model has the 2k tier alone, so the 4k asked for here falls back to it.
 */
const UNKNOWN = { modelId: 'flux', tierId: '4k' };
const AT_2K = { modelId: 'gpt-image-2', tierId: '2k' };
/**
 * Spaces, capitals and the suffix must fall away, or the lookup would miss the 4k tier.
 */
const AT_4K = { modelId: ' GPT-Image-2#@官方', tierId: '4k' };
const STANDARD = { modelId: 'gpt-image-1', tierId: '4k' };

/** The pixels, with "!" where they were adjusted. */
function resolve(size: string, target: object) {
  const found = resolveSizeToPixelsDetailed(size, target);
  return found && found.pixels + (found.clamped ? '!' : '');
}

// The columns follow the order of targets in `row`. In 4K, 1:1 would be 3840x3840, but the total
// is capped at 3840 * 2160 = 8294400 pixels, whose root is 2880. Rounding a ratio down to a
// multiple of 16, as from 683 to 672, earns no "!".
test.each([
  ['1:1', '1024x1024 2048x2048 2048x2048 2880x2880! 1024x1024'],
  ['2:1', '1792x896 2048x1024 2048x1024 3840x1920 1536x1024!'],
  ['3:1', '1536x512 2048x672 3840x1280 3840x1280 1536x1024!'],
  ['3:2', '1536x1024 2048x1360 2048x1360 3520x2352! 1536x1024'],
  ['4:3', '1024x768 2048x1536 2048x1536 3312x2480! 1536x1024!'],
  ['5:4', '1024x816 2048x1632 2048x1632 3216x2576! 1536x1024!'],
  ['16:9', '1792x1024 2048x1152 2048x1152 3840x2160 1536x1024!'],
  ['21:9', '1792x768 2048x864 2048x864 3840x1632 1536x1024!'],
])('resolves %s, and its upright twin, for every kind of model', (size, expected) => {
  const row = (value: string) => [NO_MODEL, UNKNOWN, AT_2K, AT_4K, STANDARD].map((to) => resolve(value, to)).join(' ');
  const turn = (text: string) => text.replace(/(\d+)([x:])(\d+)/g, '$3$2$1');
  expect(row(size)).toBe(expected);
  expect(row(turn(size))).toBe(turn(expected));
});

// Typed pixels do count as adjusted when rounded: 1000 becomes 62 * 16 = 992. "6:4" is marked
// although 3:2 is not, because it is no preset and so has no exact pixels to match.
test.each([
  ['16 : 9', NO_MODEL, '1792x1024'],
  ['16:9', { modelId: '' }, '2048x1152'],
  [' 1024 × 768 ', UNKNOWN, '1024x768'],
  ['1000X1000', UNKNOWN, '992x992!'],
  ['300x300', UNKNOWN, '512x512!'],
  ['4096x1366', UNKNOWN, '2048x672!'],
  ['1024x1024', AT_4K, '1024x1024'],
  ['4096x2304', AT_4K, '3840x2160!'],
  ['3000x1000', AT_2K, '2992x992!'],
  ['8:3', AT_2K, '3840x1440'],
  ['7:5', NO_MODEL, '1792x1280'],
  ['7:5', AT_2K, '2048x1456'],
  ['7:5', AT_4K, '3408x2432!'],
  ['1500x1000', STANDARD, '1536x1024!'],
  ['1536x1024', STANDARD, '1536x1024'],
  ['6:4', STANDARD, '1536x1024!'],
])('resolves the typed size "%s" for %o', (size, target, expected) => {
  expect(resolve(size, target)).toBe(expected);
});

test('refuses what is no size, or too narrow', () => {
  for (const size of [
    '',
    'auto',
    '16：9',
    '0:1',
    '65:64',
    '100:50',
    '1.5:1',
    '64:1',
    '50x50',
    '5000x3000',
    '4000x1000',
  ]) {
    // The size stands in the compared list so that a failure names it.
    expect([size, resolve(size, AT_2K), isValidSizeValue(size)]).toEqual([size, null, false]);
  }
  expect(['0768X1024', '07:5', 'auto'].map(formatSizeForDisplay)).toEqual(['768x1024', '7:5', 'auto']);
});

test('offers only the tiers and qualities that a model has', () => {
  const tiers = (size: string) => getAvailableResolutionTiers('gpt-image-2', size).map(({ id }) => id);
  // 21:9 lies exactly on the bound and keeps both tiers; 1:3 lies beyond it.
  expect(['21:9', '9:21', 'auto', '1:3'].map(tiers)).toEqual([['2k', '4k'], ['2k', '4k'], ['2k', '4k'], ['4k']]);
  expect(ensureValidTierIdForSize('gpt-image-2', '1k', '1:1')).toBe('2k');
  // Without a 2k tier the model's first one is taken.
  expect(ensureValidTierIdForSize('gpt-image-1', '2k', '3:1')).toBe('1k');
  expect(ensureValidQuality('gpt-image-2', 'high')).toBe('high');
  expect([ensureValidQuality('gpt-image-2', 'hd'), ensureValidQuality('flux', 'high')]).toEqual(['auto', 'auto']);
});
