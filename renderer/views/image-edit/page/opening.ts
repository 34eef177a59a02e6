/*
 * Leads from the route to a working editor: it finds the record, loads its picture and builds the
 * workbench on the page's canvas. Callers get refs at once, and they fill as the steps succeed or
 * fail. Since the user may leave during any wait, the page's scope is checked before the steps
 * that would touch the page.
 */
import { effectScope, onMounted, type Ref, ref, shallowRef } from 'vue';
import { useRoute, useRouter } from 'vue-router';
import { messageOf } from '#common/errors';
import { showToast } from '#shell/controls/overlays/toast';
import type { Size } from '#shell/pictures/surface';
import { toastFailure } from '#shell/tellFailure';
import { createEditor } from '../editor/editor';
import { loadPicture } from '../editor/pictures';
import { useEditModel } from '../inpaint/editModel';
import { type EditedRecord, findRecord, LOCAL_ID } from './record';
import { createWorkbench, type Workbench } from './workbench';

const FAILED = '加载失败: ';

/** Opens what the address names, once the page stands. Until then, and after a failure, there is no workbench. */
export function useOpening(canvasElement: () => HTMLCanvasElement | null | undefined, measureArea: () => Size) {
  const { params, query } = useRoute();
  const router = useRouter();
  const scope = effectScope(); // ends with the page
  const record = shallowRef<EditedRecord>();
  const editModel = useEditModel(record);
  const workbench = shallowRef<Workbench>();
  const failure = ref('');

  async function open() {
    record.value = await findRecord(String(params.id), query);
    if (!scope.active) return;
    if (!record.value) {
      showToast(params.id === LOCAL_ID ? '未指定图片路径' : '图片数据不存在', { kind: 'error' });
      return router.back();
    }
    const picture = await loadPicture(record.value.result_path, 'Failed to load image');
    const element = canvasElement();
    // Nobody else will use the pixels now, so their memory is freed here.
    if (!scope.active || !element) return picture.pixels.close();
    const page = { record: record as Ref<EditedRecord>, editModel, router };
    // After a wait Vue no longer knows a current scope. Running inside this one ties the watchers
    // and dispose handlers of the workbench to the page.
    workbench.value = scope.run(() => createWorkbench(createEditor(element, picture, measureArea), page));
    workbench.value?.applyEditPresetsFromQuery(query);
  }

  // The canvas element exists only after mounting.
  onMounted(() =>
    open().catch((error) => {
      failure.value = FAILED + messageOf(error);
      // A failure after the user has left is not shown on the next page.
      if (scope.active) toastFailure(FAILED)(error);
    }),
  );

  return { record, editModel, workbench, failure };
}
