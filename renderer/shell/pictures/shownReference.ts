import { storedFileUrl, toServerUrl } from '#common/localFile';
import { imageTypeOfBase64, looksLikeBase64 } from '#common/pictures/imageData';

/** The address under which an element shows a reference picture, in whichever form a record or a page holds it. */
export function referenceUrl(reference: string): string {
  if (!reference || /^(data|https?|local-file):/i.test(reference)) return toServerUrl(reference);
  // Before the paths: the base64 of every JPEG begins with "/".
  if (looksLikeBase64(reference)) return `data:${imageTypeOfBase64(reference) ?? 'image/png'};base64,${reference}`;
  return storedFileUrl(reference);
}
