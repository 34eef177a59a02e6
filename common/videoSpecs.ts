// What can be chosen for a video model, and which of its prices a choice is billed by.
import type { VideoCatalogModel, VideoSku } from './cloud/video';

/** An empty text: nothing is chosen. */
export interface VideoSelection {
  mode: string;
  duration: number | '';
  resolution: string;
  aspect_ratio: string;
}

export const NO_SELECTION: VideoSelection = { mode: '', duration: '', resolution: '', aspect_ratio: '' };

type Model = VideoCatalogModel | undefined;
type TextField = 'mode' | 'resolution' | 'aspect_ratio';

const MODE_LABELS = new Map([
  ['text_to_video', '文生视频'],
  ['image_to_video', '图生视频'],
  ['first_last_frame', '首尾帧'],
  ['standard', '标准'],
  ['fast', '快速'],
]);

export function modeLabel(mode: string | undefined): string {
  return mode ? (MODE_LABELS.get(mode) ?? mode) : '-';
}

const skusOf = (model: Model) => model?.skus ?? [];
const secondsOf = (value: unknown) => Number(value) || 0;

/** Whether every price of the model names the field: then only what they name can be chosen. */
function skuLocks(model: Model, field: TextField): boolean {
  return skusOf(model).length > 0 && skusOf(model).every((sku) => sku[field]);
}

function skuLocksDuration(model: Model): boolean {
  return skusOf(model).length > 0 && skusOf(model).every((sku) => secondsOf(sku.duration_seconds) > 0);
}

function textOptions(model: Model, field: TextField, supported: string[] | undefined): string[] {
  const values = skuLocks(model, field) ? skusOf(model).map((sku) => sku[field]) : (supported ?? []);
  return [...new Set(values.filter(Boolean))];
}

export const modeOptions = (model: Model) => textOptions(model, 'mode', model?.supported_modes);
export const resolutionOptions = (model: Model) => textOptions(model, 'resolution', model?.supported_resolutions);
export const aspectRatioOptions = (model: Model) => textOptions(model, 'aspect_ratio', model?.supported_aspect_ratios);

/** Seconds, ascending */
export function durationOptions(model: Model): number[] {
  const values = skuLocksDuration(model)
    ? skusOf(model).map((sku) => sku.duration_seconds)
    : (model?.supported_durations ?? []);
  return [...new Set(values.map(Number).filter(Number.isFinite))].sort((a, b) => a - b);
}

/** The first price that fits, in the cloud's order: that one is billed, even where a later one fits more closely. */
export function matchSku(model: Model, selection: VideoSelection): VideoSku | undefined {
  const fits = <Value>(fixed: Value, chosen: Value) => !fixed || fixed === chosen;
  return skusOf(model).find(
    (sku) =>
      fits(secondsOf(sku.duration_seconds), secondsOf(selection.duration)) &&
      fits(sku.resolution, selection.resolution) &&
      fits(sku.mode, selection.mode) &&
      fits(sku.aspect_ratio, selection.aspect_ratio),
  );
}

/** Every choice that the model does not offer becomes its first one, or empty where it offers none. */
export function normalizeSelection(model: Model, selection: VideoSelection): VideoSelection {
  const offered = <Value>(chosen: Value, options: Value[]) => (options.includes(chosen) ? chosen : options[0]) || '';
  return {
    mode: offered(selection.mode, modeOptions(model)),
    duration: offered(secondsOf(selection.duration), durationOptions(model)),
    resolution: offered(selection.resolution, resolutionOptions(model)),
    aspect_ratio: offered(selection.aspect_ratio, aspectRatioOptions(model)),
  };
}
