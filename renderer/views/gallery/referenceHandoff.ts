import type { RouteLocationRaw } from 'vue-router';
import { extensionOf } from '#common/paths';
import { readReference } from '#shell/pictures/references';
import { useHandoffStore } from '#shell/stores/handoff';

const TYPES: Record<string, string> = { jpg: 'jpeg', jpeg: 'jpeg', webp: 'webp' };

/** Leaves a data URL for image generation, and answers the address that takes it. */
export function handOverPicture(picture: string, query: { prompt?: string } = {}): RouteLocationRaw {
  try {
    sessionStorage.setItem('imageGen:refImages', JSON.stringify([picture]));
    return { path: '/image-gen', query: { ...query, hasRefImages: '1' } };
  } catch {
    useHandoffStore().set('imageGen', { refImages: [picture] }); // the storage holds a few megabytes alone
    return { path: '/image-gen', query };
  }
}

/** The same for a stored file; nothing when it is empty. No model takes a drawing, so its pixels go. */
export async function handOverAsReference(path: string): Promise<RouteLocationRaw | undefined> {
  const extension = extensionOf(path);
  if (extension === 'svg') return handOverPicture(await readReference(path));
  const type = TYPES[extension] ?? 'png';
  const base64 = await api.chat.invoke('readFileBase64', path);
  return base64 ? handOverPicture(`data:image/${type};base64,${base64}`) : undefined;
}
