// Turns a chosen size into the pixels that an image model is asked for. Pages and back end share these rules, so that a
// preview shows what will be sent. A size value is a preset ("16:9"), a typed ratio ("7:5") or pixels ("1536x1024").

import { stripModelId } from '../cloud/modelKey';
import { clamp } from '../numbers';

interface Sides {
  w: number;
  h: number;
}

interface ImageSizePreset {
  label: string;
  value: string;
  /** The size where no model is given. */
  pixels: string;
  /** Width first. */
  ratio: [number, number];
}

interface ResolutionTier {
  id: string;
  label: string;
  longSide: number;
  note?: string;
}

interface QualityOption {
  id: string;
  label: string;
  note?: string;
}

interface ImageModelCapability {
  tiers: [ResolutionTier, ...ResolutionTier[]];
  maxRatio: number;
  maxTotalPixels?: number;
  /** Absent: the model has no such choice. */
  qualities?: QualityOption[];
}

interface SizeResolution extends Sides {
  pixels: string;
  fromPreset: boolean;
  /** The size was adjusted to what the model can do. */
  clamped: boolean;
}

export interface SizeTarget {
  /** An empty text is an unknown model; only an absent one means that there is none. */
  modelId?: string;
  tierId?: string;
}

export const PIXEL_MIN = 64;
export const PIXEL_MAX = 4096;
export const RATIO_MAX = 64;
export const DEFAULT_TIER_ID = '2k';
export const DEFAULT_QUALITY_ID = 'auto';

const PIXEL_SNAP = 16;
const CUSTOM_ASPECT_RATIO_MIN = 1 / 3;
const CUSTOM_ASPECT_RATIO_MAX = 3;
const EXTREME_RESOLUTION_RATIO_MIN = 9 / 21;
const EXTREME_RESOLUTION_RATIO_MAX = 21 / 9;
const FOUR_K_TIER_ID = '4k';
const SHORT_EDGE_MIN = 512;
const LONG_EDGE_MAX = 2048;
const LONG_SIDE_WITHOUT_MODEL = 1792;

function preset(w: number, h: number, pixels: string): ImageSizePreset {
  return { label: `${w}:${h}`, value: `${w}:${h}`, pixels, ratio: [w, h] };
}

export const IMAGE_SIZE_PRESETS: ImageSizePreset[] = [
  preset(1, 1, '1024x1024'),
  preset(2, 1, '1792x896'),
  preset(3, 1, '1536x512'),
  preset(3, 2, '1536x1024'),
  preset(4, 3, '1024x768'),
  preset(5, 4, '1024x816'),
  preset(16, 9, '1792x1024'),
  preset(21, 9, '1792x768'),
  preset(1, 2, '896x1792'),
  preset(1, 3, '512x1536'),
  preset(2, 3, '1024x1536'),
  preset(3, 4, '768x1024'),
  preset(4, 5, '816x1024'),
  preset(9, 16, '1024x1792'),
  preset(9, 21, '768x1792'),
];

const PRESET_BY_VALUE = new Map(IMAGE_SIZE_PRESETS.map((each) => [each.value, each]));

const GPT_IMAGE_QUALITIES: QualityOption[] = [
  { id: 'auto', label: '自动' },
  { id: 'low', label: '低' },
  { id: 'medium', label: '中' },
  { id: 'high', label: '高', note: '较慢' },
];

const TIER_2K: ResolutionTier = { id: '2k', label: '2K', longSide: 2048 };
const DEFAULT_CAPABILITY: ImageModelCapability = { tiers: [TIER_2K], maxRatio: CUSTOM_ASPECT_RATIO_MAX };

const GPT_IMAGE_2: ImageModelCapability = {
  tiers: [TIER_2K, { id: FOUR_K_TIER_ID, label: '4K', longSide: 3840, note: '较慢' }],
  maxRatio: CUSTOM_ASPECT_RATIO_MAX,
  maxTotalPixels: 3840 * 2160,
  qualities: GPT_IMAGE_QUALITIES,
};

const GPT_STANDARD: ImageModelCapability = {
  tiers: [{ id: '1k', label: '1K', longSide: 1024 }],
  maxRatio: CUSTOM_ASPECT_RATIO_MAX,
  qualities: GPT_IMAGE_QUALITIES,
};

const COGVIEW_4: ImageModelCapability = { ...DEFAULT_CAPABILITY, maxTotalPixels: 2 ** 21 };

/** These know three sizes only, whatever the tier. */
const GPT_STANDARD_IMAGE_MODEL_IDS = ['gpt-image-1.5', 'gpt-image-1', 'gpt-image-1-mini', 'chatgpt-image-latest'];

const CAPABILITIES = new Map<string, ImageModelCapability>([
  ['gpt-image-2', GPT_IMAGE_2],
  ['gpt-image-2-2026-04-21', GPT_IMAGE_2],
  ...GPT_STANDARD_IMAGE_MODEL_IDS.map((id) => [id, GPT_STANDARD] as const),
]);

// Reading size values

function normalizeSizeInput(value?: string): string {
  return (value ?? '').replace(/\s+/g, '').replaceAll('×', 'x').toLowerCase();
}

export function parseRatio(value?: string): Sides | null {
  return parseSides(value, /^(\d{1,2}):(\d{1,2})$/, 1, RATIO_MAX);
}

export function parsePixels(value?: string): Sides | null {
  return parseSides(value, /^(\d{2,4})x(\d{2,4})$/, PIXEL_MIN, PIXEL_MAX);
}

function parseSides(value: string | undefined, form: RegExp, min: number, max: number): Sides | null {
  const match = form.exec(normalizeSizeInput(value));
  if (!match) return null;
  const [w, h] = [Number(match[1]), Number(match[2])];
  return Math.min(w, h) >= min && Math.max(w, h) <= max ? { w, h } : null;
}

export function isWithinCustomAspectRatioRange(w: number, h: number): boolean {
  return w > 0 && h > 0 && w / h >= CUSTOM_ASPECT_RATIO_MIN && w / h <= CUSTOM_ASPECT_RATIO_MAX;
}

export function isPresetValue(value?: string): boolean {
  return PRESET_BY_VALUE.has(value ?? '');
}

/** Every preset reads as a ratio too. */
function readSides(value?: string): Sides | null {
  return parsePixels(value) ?? parseRatio(value);
}

export function isValidSizeValue(value?: string): boolean {
  const sides = readSides(value);
  return sides !== null && isWithinCustomAspectRatioRange(sides.w, sides.h);
}

export function isExtremeResolutionAspectRatio(value?: string): boolean {
  const sides = readSides(value);
  if (!sides) return false;
  return sides.w / sides.h < EXTREME_RESOLUTION_RATIO_MIN || sides.w / sides.h > EXTREME_RESOLUTION_RATIO_MAX;
}

export function formatSizeForDisplay(value?: string): string {
  const pixels = parsePixels(value);
  if (pixels) return formatPixels(pixels);
  const ratio = parseRatio(value);
  return ratio ? `${ratio.w}:${ratio.h}` : (value ?? '');
}

function formatPixels({ w, h }: Sides): string {
  return `${w}x${h}`;
}

// What a model offers

function getBaseModelId(modelId = ''): string {
  return stripModelId(modelId).trim().toLowerCase();
}

export function getModelCapability(modelId?: string): ImageModelCapability {
  const id = getBaseModelId(modelId);
  return CAPABILITIES.get(id) ?? (id.startsWith('cogview-4') ? COGVIEW_4 : DEFAULT_CAPABILITY);
}

export function hasQualityOptions(modelId?: string): boolean {
  return Boolean(getModelCapability(modelId).qualities?.length);
}

export function ensureValidQuality(modelId?: string, qualityId?: string): string {
  return getModelCapability(modelId).qualities?.find(({ id }) => id === qualityId)?.id ?? DEFAULT_QUALITY_ID;
}

/** An extreme ratio leaves too little of the short side, except in 4K: a model that has that tier offers it alone. */
export function getAvailableResolutionTiers(modelId?: string, size?: string): ImageModelCapability['tiers'] {
  const { tiers } = getModelCapability(modelId);
  const fourK = tiers.find(({ id }) => id === FOUR_K_TIER_ID);
  return fourK && isExtremeResolutionAspectRatio(size) ? [fourK] : tiers;
}

export function ensureValidTierIdForSize(modelId?: string, tierId?: string, size?: string): string {
  return chooseTier({ modelId, tierId }, size).id;
}

function chooseTier({ modelId, tierId }: SizeTarget, size?: string): ResolutionTier {
  const tiers = getAvailableResolutionTiers(modelId, size);
  return tiers.find(({ id }) => id === tierId) ?? tiers.find(({ id }) => id === DEFAULT_TIER_ID) ?? tiers[0];
}

// From a size value to pixels

export function resolveSizeToPixels(size?: string, target?: SizeTarget): string | null {
  return resolveSizeToPixelsDetailed(size, target)?.pixels ?? null;
}

/** Null for a value that cannot be read, or is more than three times as long as it is wide. */
export function resolveSizeToPixelsDetailed(size?: string, target: SizeTarget = {}): SizeResolution | null {
  const asked = readSides(size);
  if (!asked || !isWithinCustomAspectRatioRange(asked.w, asked.h)) return null;
  const found = PRESET_BY_VALUE.get(normalizeSizeInput(size));
  const typedPixels = parsePixels(size);
  const exact = typedPixels ?? parsePixels(found?.pixels);
  const isExact = (sides: Sides) => sides.w === exact?.w && sides.h === exact.h;
  const resolved = (sides: Sides, clamped: boolean) => ({
    pixels: formatPixels(sides),
    ...sides,
    fromPreset: found !== undefined,
    clamped,
  });

  if (GPT_STANDARD_IMAGE_MODEL_IDS.includes(getBaseModelId(target.modelId))) {
    const fixed = nearestFixedSize(asked);
    return resolved(fixed, !isExact(fixed));
  }
  const hasModel = target.modelId !== undefined;
  if (!hasModel && found && exact) return resolved(exact, false);

  const longSide = hasModel ? chooseTier(target, size).longSide : LONG_SIDE_WITHOUT_MODEL;
  const wanted = typedPixels ?? withLongSide(asked, longSide); // typed pixels are never enlarged to the tier
  const { maxTotalPixels } = getModelCapability(target.modelId);
  const capable = clampToCapableRange(wanted, hasModel ? longSide : LONG_EDGE_MAX, maxTotalPixels);
  const snapped = { w: snap(capable.w), h: snap(capable.h) };
  return resolved(snapped, capable.clamped || (typedPixels !== null && !isExact(snapped)));
}

function nearestFixedSize({ w, h }: Sides): Sides {
  if (w / h >= 1.225) return { w: 1536, h: 1024 };
  return w / h <= 0.816 ? { w: 1024, h: 1536 } : { w: 1024, h: 1024 };
}

function withLongSide({ w, h }: Sides, long: number): Sides {
  return w >= h ? { w: long, h: (long * h) / w } : { w: (long * w) / h, h: long };
}

/** Keeps the ratio, which no model limits further than the range of sizes that can be typed. */
function clampToCapableRange({ w, h }: Sides, longCap: number, totalCap = Infinity): Sides & { clamped: boolean } {
  const ratio = Math.max(w, h) / Math.min(w, h);
  let short = Math.max(Math.min(w, h), SHORT_EDGE_MIN);
  let long = short * ratio;
  if (long > longCap) [long, short] = [longCap, longCap / ratio];
  const scale = Math.min(1, Math.sqrt(totalCap / (long * short)));
  [long, short] = [Math.round(long * scale), Math.round(short * scale)];
  const sides = w >= h ? { w: long, h: short } : { w: short, h: long };
  return { ...sides, clamped: sides.w !== Math.round(w) || sides.h !== Math.round(h) };
}

function snap(side: number): number {
  return clamp(Math.floor(side / PIXEL_SNAP) * PIXEL_SNAP, PIXEL_MIN, PIXEL_MAX);
}

/** The same ratio with at least so many pixels; null where it has them, or where the text names none. */
export function enlargePixels(pixels: string, least: number): string | null {
  const sides = parsePixels(pixels);
  if (!sides || sides.w * sides.h >= least) return null;
  const scale = Math.sqrt(least / (sides.w * sides.h));
  const snapUp = (side: number) => Math.ceil((side * scale) / PIXEL_SNAP) * PIXEL_SNAP;
  return formatPixels({ w: snapUp(sides.w), h: snapUp(sides.h) });
}
