/*
 * Derives a video card's model, specification, menus and SKU from the node's data and a catalogue
 * that is loaded at set-up. Changes go through `choose`, which fits them to the model and saves
 * them with the matching SKU; the computed values then follow what the card reads. Until the
 * catalogue arrives no model is found, though the stored id can still be read.
 */
import { computed, shallowRef } from 'vue';
import type { VideoCatalogModel } from '#common/cloud/video';
import {
  aspectRatioOptions,
  durationOptions,
  matchSku,
  modeLabel,
  modeOptions,
  normalizeSelection,
  resolutionOptions,
  type VideoSelection,
} from '#common/videoSpecs';
import { loadCatalog, selectionOf } from '../../engine/video/catalog';
import type { useCard } from '../frame/useCard';

interface Selector {
  field: keyof VideoSelection;
  label: string;
  options: { value: string | number; label: string }[];
}

function selectorsOf(model: VideoCatalogModel | undefined): Selector[] {
  // The value keeps its own type under the label: the number 5 is shown as "5 秒" and chosen as 5.
  const named = <Value>(values: Value[], labelOf: (value: Value) => string = String) =>
    values.map((value) => ({ value, label: labelOf(value) }));
  return [
    { field: 'mode', label: '模式', options: named(modeOptions(model), modeLabel) },
    { field: 'duration', label: '时长', options: named(durationOptions(model), (seconds) => `${seconds} 秒`) },
    { field: 'resolution', label: '清晰度', options: named(resolutionOptions(model)) },
    { field: 'aspect_ratio', label: '画面比例', options: named(aspectRatioOptions(model)) },
  ];
}

/** A video node's model and specification. They are kept to what the catalogue offers, once it names the model. */
export function useVideoChoices({ read, save }: ReturnType<typeof useCard>) {
  const models = shallowRef<VideoCatalogModel[]>([]);
  const findModel = (id?: string) => models.value.find(({ model_id }) => model_id === id);
  const modelId = computed(() => read('model_id') ?? '');
  const model = computed(() => findModel(modelId.value));
  const selection = computed(() =>
    selectionOf({
      mode: read('mode'),
      duration_seconds: read('duration_seconds'),
      resolution: read('resolution'),
      aspect_ratio: read('aspect_ratio'),
    }),
  );

  // Lays the changes over the present selection and fits the whole to the given model, so a change
  // of model also corrects the other fields. Without an id, the model at the time of the call is
  // meant.
  function choose(changes: Partial<VideoSelection>, model_id = modelId.value) {
    const chosen = normalizeSelection(findModel(model_id), { ...selection.value, ...changes });
    const { duration, ...texts } = chosen;
    // Matched with the corrected selection. When nothing matches, "" replaces the key of the
    // earlier choice.
    const sku_key = matchSku(findModel(model_id), chosen)?.sku_key ?? '';
    return save({ model_id, ...texts, duration_seconds: duration || 0, sku_key });
  }

  loadCatalog().then(
    (loaded) => {
      // Must come before `findModel`, which searches this list.
      models.value = loaded;
      // A node without a model takes the first in the catalogue. A stored model that the catalogue
      // lacks is left alone, and an empty catalogue saves nothing.
      const id = modelId.value || loaded[0]?.model_id;
      if (findModel(id)) return choose({}, id);
    },
    (error) => console.warn('[Canvas] The video catalogue could not be loaded:', error), // the stored choices stay
  );

  return {
    /** Without a catalogue the list shows its one entry, and the stored model stays. */
    modelId: computed({ get: () => (models.value.length ? modelId.value : ''), set: (id) => void choose({}, id) }),
    modelOptions: computed(() => {
      if (!models.value.length) return [{ value: '', label: '（无可用视频模型）' }];
      return models.value.map(({ model_id, display_name }) => ({ value: model_id, label: display_name || model_id }));
    }),
    model,
    selection,
    /** Only those that leave a choice */
    selectors: computed(() => selectorsOf(model.value).filter(({ options }) => options.length > 1)),
    sku: computed(() => matchSku(model.value, selection.value)),
    choose,
  };
}
