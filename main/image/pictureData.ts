import { splitDataUrl } from '#common/pictures/imageData';

/** The content of a picture's file. */
export interface PictureData {
  bytes: Uint8Array;
  extension: string;
}

/** Takes a data URL or bare base64. The extension follows the text's form, not the picture: bare base64 is "png". */
export function decodePicture(text: string): PictureData {
  const word = /^data:image\/(\w+);base64,/.exec(text)?.[1] ?? 'png';
  return { bytes: Buffer.from(splitDataUrl(text).base64, 'base64'), extension: word === 'jpeg' ? 'jpg' : word };
}
