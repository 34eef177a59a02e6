import { pictureExtension, splitDataUrl } from '#common/pictures/imageData';

/** The content of a picture's file. */
export interface PictureData {
  bytes: Uint8Array;
  extension: string;
}

/** Nothing where the bytes are no picture's, whatever their sender calls them. */
export function toPicture(bytes: Uint8Array): PictureData | undefined {
  const extension = pictureExtension(bytes);
  return extension ? { bytes, extension } : undefined;
}

/** The same for a data URL or bare base64. */
export function decodePicture(text: string): PictureData | undefined {
  return toPicture(Buffer.from(splitDataUrl(text).base64, 'base64'));
}
