import type { RouteLocationRaw } from 'vue-router';
import { useHandoffStore } from '#shell/stores/handoff';

const TYPES: Record<string, string> = { jpg: 'jpeg', jpeg: 'jpeg', webp: 'webp' };

/** Leaves a picture for image generation and answers the address that takes it; nothing when the file is empty. */
export async function handOverAsReference(path: string): Promise<RouteLocationRaw | undefined> {
  const type = TYPES[path.slice(path.lastIndexOf('.') + 1).toLowerCase()] ?? 'png';
  const base64 = await api.chat.invoke('readFileBase64', path);
  if (!base64) return undefined;
  const picture = `data:image/${type};base64,${base64}`;
  try {
    sessionStorage.setItem('imageGen:refImages', JSON.stringify([picture]));
    return { path: '/image-gen', query: { hasRefImages: '1' } };
  } catch {
    useHandoffStore().set('imageGen', { refImages: [picture] }); // the storage holds a few megabytes alone
    return '/image-gen';
  }
}
