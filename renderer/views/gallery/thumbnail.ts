import { ref, watch } from 'vue';
import { storedFileUrl } from '../../../common/localFile.js';

/** Grows whenever a file's thumbnail was made anew, so that nothing shows the one before. */
const versions = new Map<string, number>();

/** The address of a stored picture's thumbnail, or of the file itself when none can be made; empty until that is known. */
export function useThumbnail(path: () => string) {
  const address = ref('');
  watch(
    path,
    async (asked) => {
      address.value = '';
      const { ready, queued } = await api.imageGen
        .invoke('preloadThumbnails', [asked])
        .catch(() => ({ ready: 0, queued: 0 }));
      if (queued) versions.set(asked, (versions.get(asked) ?? 0) + 1);
      if (path() === asked) address.value = storedFileUrl(asked, { thumb: ready > 0, v: versions.get(asked) ?? 0 });
    },
    { immediate: true },
  );
  return address;
}
