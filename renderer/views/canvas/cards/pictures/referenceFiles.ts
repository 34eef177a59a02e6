// A node keeps a picture as it is when it is a PNG, JPEG, WebP or GIF. Any other would be stored under the name of a
// PNG and show nowhere, so it is drawn as one.

import { extensionOf } from '#common/paths';
import { encodeAgain, toDataUri } from '#shell/pictures/images';
import { inferImageMime } from '../../project/canvasImages';

export const KEPT_EXTENSIONS = ['png', 'jpg', 'jpeg', 'webp', 'gif'];

const convertToPng = (dataUrl: string) => encodeAgain(dataUrl, 'image/png', { maxSize: 8192, quality: 1 });

export async function readPictureAt(path: string): Promise<string> {
  const content = await api.chat.invoke('readFileBase64', path);
  const ext = extensionOf(path);
  const dataUrl = `data:${inferImageMime(path)};base64,${content}`;
  return KEPT_EXTENSIONS.includes(ext) ? dataUrl : convertToPng(dataUrl);
}

export async function readDroppedPicture(file: File): Promise<string> {
  const dataUrl = await toDataUri(file);
  return KEPT_EXTENSIONS.includes(file.type.replace('image/', '')) ? dataUrl : convertToPng(dataUrl);
}
