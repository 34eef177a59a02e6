import type { VideoAssetType } from '#common/cloud/video';
import { cloudClient } from './endpoints';

/** A photo goes up upright, and without what the camera noted in it, such as the place. */
export async function uploadVideoReference(file: File, type: VideoAssetType = 'image') {
  if (type !== 'image') return cloudClient.uploadVideoReference(file, type);
  const picture = await api.videoGen.invoke('prepareReference', new Uint8Array(await file.arrayBuffer()));
  return cloudClient.uploadVideoReference(
    new File([picture as Uint8Array<ArrayBuffer>], file.name, { type: file.type }),
    type,
  );
}
