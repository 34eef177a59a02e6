import { isRecord } from '#common/loose';
import { decodePicture, type PictureData } from '../pictureData';

export type Answer = Record<string, unknown>;

/** Parses a service's JSON. Every `b64_json` in it is decoded on the way, and listed in `pictures` too. */
export function parseAnswer(chunks: Uint8Array[]): { answer: Answer; pictures: PictureData[] } {
  const pictures: PictureData[] = [];
  const parsed: unknown = JSON.parse(new TextDecoder().decode(Buffer.concat(chunks)), (name, value) => {
    if (name !== 'b64_json') return value;
    if (typeof value !== 'string' || !value) return undefined;
    pictures.push(decodePicture(value));
    return pictures.at(-1);
  });
  return { answer: isRecord(parsed) ? parsed : {}, pictures };
}
