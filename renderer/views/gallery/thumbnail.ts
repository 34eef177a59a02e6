import { ref, watch } from 'vue';
import { storedFileUrl } from '../../../common/localFile.js';

/** Grows whenever a file's thumbnail was made anew, so that nothing shows the one before. */
const versions = new Map<string, number>();

/** The address of a stored picture's thumbnail; empty until there is one to show. */
export function useThumbnail(path: () => string) {
  const address = ref('');
  watch(
    path,
    async (asked) => {
      address.value = '';
      const { queued } = await api.imageGen.invoke('preloadThumbnails', [asked]).catch(() => ({ queued: 0 }));
      if (queued) versions.set(asked, (versions.get(asked) ?? 0) + 1);
      if (path() === asked) address.value = storedFileUrl(asked, { thumb: true, v: versions.get(asked) ?? 0 });
    },
    { immediate: true },
  );
  return address;
}
