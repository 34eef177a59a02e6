// The three ways in which a picture leaves the editor.
import { until } from '@vueuse/core';
import { onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue';
import type { Router } from 'vue-router';
import { showToast } from '#shell/controls/overlays/toast';
import { encodeAsDataUri } from '#shell/pictures/pictureWorker';
import { withDecoded } from '#shell/pictures/surface';
import { useGalleryStore } from '#views/gallery/galleryStore';
import { handOverPicture } from '#views/gallery/referenceHandoff';
import { editorAddress, saveEdit } from '#views/image-gen/generations';
import { useBatchGenFormStore } from '#views/image-gen/stores/batchGenForm';
import { whileBusy } from '../editor/failures';
import { makeThumbnail } from '../editor/pictures';
import { type EditedRecord, LOCAL_ID } from './record';

const PREVIEW_SIDE = 320;
const SAVE_FAILED = '保存失败: ';

const encode = (picture: ImageBitmap) => withDecoded(picture, encodeAsDataUri);

interface Source {
  exportPicture: () => Promise<ImageBitmap>;
  isDecided: () => boolean;
}

export function useSaving(record: Ref<EditedRecord>, { exportPicture, isDecided }: Source, router: Router) {
  const saving = ref(false);
  const preparing = ref(false);
  const handingOver = ref(false);
  const gallerySaveVisible = ref(false);
  const gallerySave = shallowRef<{ preview: string; defaultName: string }>();
  /** Encoded while the user chooses a name */
  let waitingPicture: Promise<string> | undefined;
  // Lets a save finish after the page is left, without then steering the router away from where
  // the user has gone.
  let isLeft = false;
  onScopeDispose(() => {
    isLeft = true;
  });

  // A picture with a record is saved under its id. A local file first gets a record from the back
  // end, which replaces the current one, so the next save goes by the new id; replace rather than
  // push keeps the old address out of the browser's history.
  async function saveOverRecord() {
    const { id, result_path } = record.value;
    const picture = await encode(await exportPicture());
    if (id !== LOCAL_ID) {
      useBatchGenFormStore().showEdit(await saveEdit(id, picture));
      return showToast('已保存', { kind: 'success' });
    }
    record.value = await api.imageGen.invoke('saveLocalEdited', result_path, picture);
    if (!isLeft) await router.replace(editorAddress(record.value.id));
    showToast('已保存到「我的创作」', { kind: 'success' });
  }

  // Exports once for both preview and file, so what is stored is the picture as it was when the
  // dialog was asked for.
  async function askForGallery() {
    const { id } = record.value;
    const picture = await exportPicture();
    const preview = await makeThumbnail(picture, PREVIEW_SIDE);
    waitingPicture = encode(picture);
    // Without a handler here, an encoding that fails while the dialog is open would count as an
    // unhandled rejection. The promise still rejects when it is awaited on confirming.
    waitingPicture.catch(() => {}); // told when the user confirms
    // The first ten characters of the ISO string are the day in UTC.
    const defaultName = id === LOCAL_ID ? `编辑_${new Date().toISOString().slice(0, 10)}` : `edited_${id}`;
    gallerySave.value = { preview, defaultName };
    gallerySaveVisible.value = true;
  }

  // Closing the dialog, by whatever way, releases the encoded picture.
  watch(gallerySaveVisible, (isVisible) => {
    if (!isVisible) waitingPicture = undefined;
  });

  async function onGallerySaveConfirm({ categoryId, filename }: { categoryId: string; filename: string }) {
    // Copied before any wait, because closing the dialog clears the shared variable. Without a
    // waiting picture there is nothing to confirm.
    const picture = waitingPicture;
    if (!picture) return;
    const name = filename || gallerySave.value?.defaultName;
    if (saving.value) await until(saving).toBe(false); // begun while the dialog's picture was being made
    await whileBusy(saving, SAVE_FAILED, async () => {
      // A falsy answer is turned into an error, so that it is reported like a failed encoding
      // instead of as success.
      if (!(await useGalleryStore().addFromDataUri(categoryId, await picture, name))) throw new Error('写盘失败');
      showToast('已保存到图库', { kind: 'success' });
    });
  }

  async function handOver() {
    const picture = await encode(await exportPicture());
    if (!isLeft) await router.push(handOverPicture(picture, { prompt: record.value.prompt }));
  }

  // Wraps the actions that export the canvas: none starts while a comparison is undecided.
  // Confirming in the gallery dialog needs no such check, since its picture has already been
  // exported.
  const whenDecided = (flag: Ref<boolean>, failureLead: string, work: () => Promise<void>) => async () => {
    if (isDecided()) await whileBusy(flag, failureLead, work);
  };

  return {
    saving,
    preparing,
    handingOver,
    gallerySaveVisible,
    gallerySave,
    saveImage: whenDecided(saving, SAVE_FAILED, saveOverRecord),
    prepareSaveToGallery: whenDecided(preparing, '准备保存失败: ', askForGallery),
    onGallerySaveConfirm,
    regenerateWithRef: whenDecided(handingOver, '导出失败: ', handOver),
  };
}
