import { ref, shallowRef } from 'vue';
import { storedFileUrl } from '#common/localFile';
import { extensionOf, fileNameOf } from '#common/paths';
import { loadAsDataUri, pickFromLocal } from '#shell/pictures/images';
import { whileBusy } from '../../editor/failures';
import { decodeDrawing, makeThumbnail, readFile } from '../../editor/pictures';

export const STICKER_FAILED = '贴图加载失败: ';
const MOST_UPLOADS = 30;
const LIMITS = { maxSize: 1024, quality: 0.9 };

interface UploadedSticker {
  id: string;
  dataUri: string;
  name: string;
}

/** Unlike other loaded pictures it gets no white ground, and a small icon is drawn as large as a sticker may be. */
async function loadDrawing(path: string) {
  try {
    const drawing = await decodeDrawing(await readFile(storedFileUrl(path)));
    return [{ name: fileNameOf(path), dataUri: await makeThumbnail(drawing, LIMITS.maxSize) }];
  } catch (error) {
    console.error('[image-source] failed to load', path, error);
    return [];
  }
}

/** Of several files, those that are no pictures are left out without a word. */
async function loadStickers(paths: string[]) {
  const loaded: Omit<UploadedSticker, 'id'>[] = [];
  for (const path of paths) {
    loaded.push(...(await (extensionOf(path) === 'svg' ? loadDrawing(path) : loadAsDataUri([path], LIMITS))));
  }
  if (paths.length && !loaded.length) throw new Error('所选文件不是可用的图片');
  return loaded;
}

/** Where stickers come from, for as long as the panel shows. `pick` puts one on the canvas. */
export function useStickerLibrary(pick: (dataUri: string) => void) {
  const currentTab = ref<'shapes' | 'upload' | 'gallery'>('shapes');
  /** The newest first */
  const uploadedStickers = shallowRef<UploadedSticker[]>([]);
  const uploading = ref(false);
  const galleryLoading = ref(false);

  const pickUploadStickers = () =>
    whileBusy(uploading, STICKER_FAILED, async () => {
      const loaded = await loadStickers(await pickFromLocal({ title: '选择贴纸图片', multiple: true }));
      const added = loaded.map(({ dataUri, name }) => ({ id: crypto.randomUUID(), dataUri, name }));
      uploadedStickers.value = [...added.toReversed(), ...uploadedStickers.value].slice(0, MOST_UPLOADS);
      if (added.length === 1 && added[0]) pick(added[0].dataUri);
    });

  const pickFromGallery = (paths: string[]) =>
    whileBusy(galleryLoading, STICKER_FAILED, async () => {
      for (const { dataUri } of await loadStickers(paths)) pick(dataUri);
    });

  function removeUploaded(id: string) {
    uploadedStickers.value = uploadedStickers.value.filter((sticker) => sticker.id !== id);
  }

  return {
    currentTab,
    uploadedStickers,
    uploading,
    galleryLoading,
    pickUploadStickers,
    pickFromGallery,
    removeUploaded,
  };
}
