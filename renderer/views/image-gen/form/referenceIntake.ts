import { computed, reactive, ref } from 'vue';
import { fileNameOf } from '#common/paths';
import { showToast } from '#shell/controls/overlays/toast';
import { pickFromLocal } from '#shell/pictures/images';
import { REFERENCE_EXTS, readReference } from '#shell/pictures/references';
import { useModelStore } from '#shell/stores/models';
import type { ModelChoices } from '../stores/modelChoices';

/** Brings pictures from the computer or the gallery into a form, each as soon as it is ready. */
export function useReferenceIntake(form: ModelChoices, add: (picture: string) => void, hasRoom = () => true) {
  const models = useModelStore();
  const showGalleryPicker = ref(false);

  /** Why none can be added for the chosen service */
  const obstacle = computed(() => {
    const provider = models.providers.find(({ id }) => id === form.selectedProviderId);
    return provider?.type === 'duomi' ? '多米参考图生图适配中' : undefined;
  });

  /** The first file that cannot be read ends it. */
  async function addFiles(paths: string[]) {
    for (const path of paths) {
      if (!hasRoom()) return;
      try {
        const picture = await readReference(path);
        if (hasRoom()) add(picture); // another intake may have filled the form meanwhile
      } catch (error) {
        console.error('Failed to load ref image:', error);
        return showToast(`无法读取图片：${fileNameOf(path)}`, { kind: 'error' });
      }
    }
  }

  async function pickFiles() {
    await addFiles(await pickFromLocal({ title: '选择参考图片', multiple: true, extensions: REFERENCE_EXTS }));
  }

  return reactive({ showGalleryPicker, obstacle, addFiles, pickFiles });
}
