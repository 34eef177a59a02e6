import { isRecord } from '#common/loose';
import { isDataUrl, splitDataUrl } from '#common/pictures/imageData';
import { decodePicture, type PictureData } from '../pictureData';

export type Answer = Record<string, unknown>;

/**
 * Parses a service's JSON. Every picture that a `b64_json` holds, or a `url` as a data URL, is decoded on the way, and
 * listed in `pictures` too; any other text stays, since a service may tell its refusal there.
 */
export function parseAnswer(chunks: Uint8Array[]): { answer: Answer; pictures: PictureData[] } {
  const pictures: PictureData[] = [];
  const parsed: unknown = JSON.parse(new TextDecoder().decode(Buffer.concat(chunks)), (name, value) => {
    if (name !== 'b64_json' && !(name === 'url' && isDataUrl(value))) return value;
    if (typeof value !== 'string' || !splitDataUrl(value).base64) return undefined;
    const picture = decodePicture(value);
    if (picture) pictures.push(picture);
    return picture ?? value;
  });
  return { answer: isRecord(parsed) ? parsed : {}, pictures };
}
