import { onScopeDispose, ref, watch } from 'vue';
import { storedFileUrl } from '#common/localFile';

/** Grows whenever a file's thumbnail was made anew, so that nothing shows the one before. */
const versions = new Map<string, number>();

/*
 * The back end makes thumbnails one after another. Asking for a few at a time lets the pictures of a page that the user
 * has left drop out, instead of keeping those of the next page waiting.
 */
const ASKED_AT_ONCE = 4;
const waiting = new Set<() => Promise<void>>();
let asking = 0;

async function askForAll() {
  if (asking === ASKED_AT_ONCE) return;
  asking++;
  for (const ask of waiting) {
    waiting.delete(ask);
    await ask();
  }
  asking--;
}

/** The address of a stored picture's thumbnail, or of the file when none can be made; empty until that is known. */
export function useThumbnail(path: () => string) {
  const address = ref('');

  async function ask() {
    const asked = path();
    const { ready, queued } = await api.imageGen
      .invoke('preloadThumbnails', [asked])
      .catch(() => ({ ready: 0, queued: 0 }));
    if (queued) versions.set(asked, (versions.get(asked) ?? 0) + 1);
    if (path() === asked) address.value = storedFileUrl(asked, { thumb: ready > 0, v: versions.get(asked) ?? 0 });
  }

  watch(
    path,
    () => {
      address.value = '';
      waiting.add(ask);
      void askForAll();
    },
    { immediate: true },
  );
  onScopeDispose(() => waiting.delete(ask));
  return address;
}
