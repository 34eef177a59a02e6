// The cloud's video models, and the choices that lead to one of their prices.
import { computed, reactive, ref, shallowRef } from 'vue';
import type { VideoCatalogModel } from '#common/cloud/video';
import { matchSku, NO_SELECTION, normalizeSelection, type VideoSelection } from '#common/videoSpecs';
import { cloudClient } from '#shell/cloud/endpoints';

/** A choice fills those after it that are empty. */
const CASCADE = ['mode', 'duration', 'aspect_ratio', 'resolution'] as const;

export function useSpecification() {
  const models = shallowRef<VideoCatalogModel[]>([]);
  const catalogLoaded = ref(false);
  const modelId = ref('');
  const selection = shallowRef(NO_SELECTION);
  /** Counts how often the choices began anew; what was gathered for the earlier ones goes with them. */
  const resets = ref(0);

  const model = computed(() => models.value.find(({ model_id }) => model_id === modelId.value));
  const sku = computed(() => matchSku(model.value, selection.value));

  function chooseModel(id: string) {
    modelId.value = id;
    selection.value = model.value?.skus?.length ? normalizeSelection(model.value, NO_SELECTION) : NO_SELECTION;
    resets.value += 1;
  }

  function choose(field: keyof VideoSelection, value: string | number | undefined) {
    const fitted = normalizeSelection(model.value, selection.value);
    const following = CASCADE.slice(CASCADE.indexOf(field) + 1).map((later) => [later, fitted[later]]);
    selection.value = { ...selection.value, [field]: value ?? '', ...Object.fromEntries(following) };
  }

  async function loadCatalog() {
    models.value = (await cloudClient.videoCatalog()).models ?? [];
    catalogLoaded.value = true;
    if (model.value?.skus?.length) selection.value = normalizeSelection(model.value, selection.value);
    else chooseModel((model.value ?? models.value[0])?.model_id ?? '');
  }

  return reactive({ models, catalogLoaded, modelId, model, selection, sku, resets, chooseModel, choose, loadCatalog });
}

export type Specification = ReturnType<typeof useSpecification>;
