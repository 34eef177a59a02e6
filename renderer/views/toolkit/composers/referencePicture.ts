import { reactive } from 'vue';
import { loadAsDataUri } from '#shell/pictures/images';

/** A composer's own picture. It belongs to the dialog's choices, so a load may end while the dialog is hidden. */
export function createReferencePicture() {
  const reference = reactive({
    dataUri: '',
    async load(paths: string[]) {
      const [image] = await loadAsDataUri(paths.slice(0, 1));
      if (image) reference.dataUri = image.dataUri;
    },
    remove() {
      reference.dataUri = '';
    },
  });
  return reference;
}

export type ReferencePicture = ReturnType<typeof createReferencePicture>;
