/*
 * Keeps track of which model repaints and sees that one is set before work starts. The stored
 * choice arrives later, without being waited for; until then the record's model fills in, and a
 * choice made in the dialog outranks both and is stored for next time.
 */
import { computed, type Ref, ref, shallowRef } from 'vue';
import { showToast } from '#shell/controls/overlays/toast';
import { type ChosenModel, storedModel, storeModel } from '#shell/models/chosenModel';
import { useModelStore } from '#shell/stores/models';
import type { EditedRecord } from '../page/record';

export type EditModel = ReturnType<typeof useEditModel>;

/** The model that repaints: the one that was chosen last, or else the one that drew the picture. */
export function useEditModel(record: Readonly<Ref<EditedRecord | undefined>>) {
  const store = useModelStore();
  const chosen = shallowRef<ChosenModel>();
  const modelDialogVisible = ref(false);

  // An empty string counts as missing too, so the result is '' only when neither source has a
  // value.
  const model = computed<ChosenModel>(() => ({
    providerId: chosen.value?.providerId || record.value?.model_provider_id || '',
    modelId: chosen.value?.modelId || record.value?.model_id || '',
  }));
  const label = computed(() => store.formatModelLabel(model.value.providerId, model.value.modelId));

  api.settings
    .invoke('getAll')
    .then((settings) => {
      const stored = storedModel(settings, 'imageedit');
      // `??=` keeps a choice that the user confirmed while the settings were still loading.
      if (stored.providerId) chosen.value ??= stored;
    })
    .catch(() => {}); // the record's model serves, or the user is asked
  store.fetchProviders().catch(() => {}); // for their names alone

  function ensureEditModelConfigured() {
    if (model.value.providerId && model.value.modelId) return true;
    showToast('请先选择生图模型', { kind: 'warning' });
    modelDialogVisible.value = true;
    return false;
  }

  function onModelConfirm(choice: ChosenModel) {
    // Set first, since `label` in the toast is computed from it.
    chosen.value = choice;
    storeModel('imageedit', choice);
    showToast(`已设置：${label.value}`, { kind: 'success' });
  }

  return { model, label, modelDialogVisible, ensureEditModelConfigured, onModelConfirm };
}
