import { plainPicture } from '#main/testing/pictures';

/** A PNG that is not the stock icon. */
export function iconOf(width: number, height = width): Promise<Buffer> {
  return plainPicture(width, height, '#2f6fed').png().toBuffer();
}
