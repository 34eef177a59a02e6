import { ref } from 'vue';
import { showToast } from '#shell/controls/overlays/toast';
import { tellFailure } from '#shell/tellFailure';
import { useGalleryStore } from '#views/gallery/galleryStore';
import type { SavePlan } from './outputs';

/** Files a plan's outputs one after another, also when the page is left meanwhile. The first failure ends it. */
export function useFiling() {
  const gallery = useGalleryStore();
  /** What the save button says meanwhile */
  const progress = ref('');

  async function file({ outputs, result }: SavePlan, categoryId: string, typedName: string) {
    try {
      for (const [filed, { make, name }] of outputs.entries()) {
        progress.value = result ? '保存中...' : `保存 ${filed}/${outputs.length}`;
        const item = await gallery.addFromDataUri(categoryId, await make(), name(typedName));
        if (!item) throw new Error('未知错误');
      }
      showToast(result?.success ?? `已保存 ${outputs.length} 张到图库`, { kind: 'success' });
    } catch (error) {
      tellFailure('保存失败')(error);
    } finally {
      progress.value = '';
    }
  }

  return { progress, file };
}
