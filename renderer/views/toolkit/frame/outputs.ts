// What a tool hands to the frame for saving, and the names that the tools share.
import { addSuffix, buildOutputName } from '#shell/pictures/images';
import type { PictureType } from '#shell/pictures/surface';
import type { Scene } from '../painting/scene';
import type { Encoding } from '../painting/toolkit.worker';
import { inWorker } from '../painting/work';
import type { Picture } from './pictureList';

export interface Output {
  /** From what the user typed, which may be nothing */
  name(typed: string): string;
  /** Answers a data URL. Called at the output's turn, so that only one exists at a time. */
  make(): Promise<string> | string;
}

/** Made from the list and the settings of one moment */
export interface SavePlan {
  defaultName: string;
  outputs: Output[];
  /** For a single result, which is made before the dialog opens: a small copy of it, and what to say once it is filed */
  result?: { preview: string; success: string };
}

export const EXTENSIONS: Record<PictureType, string> = {
  'image/jpeg': 'jpg',
  'image/png': 'png',
  'image/webp': 'webp',
};

/** "拼图_2026-01-05" */
export const datedName = (word: string) => `${word}_${new Date().toISOString().slice(0, 10)}`;

/** For tools that ask for no format: photos stay JPEG, everything else loses nothing. */
export function encodingLike({ ext }: Pick<Picture, 'ext'>): Encoding {
  return ext === 'jpg' || ext === 'jpeg' ? { type: 'image/jpeg', quality: 0.92 } : { type: 'image/png' };
}

export interface Recipe {
  scene: Scene;
  encoding: Encoding;
}

/** One file for each picture: numbered behind the typed name, or else named after its source, with the suffix */
export function batchPlan(
  pictures: readonly Picture[],
  { word, suffix }: { word: string; suffix: string },
  recipeOf: (picture: Picture) => Recipe,
): SavePlan {
  const outputs = pictures.map((picture, index): Output => {
    const { scene, encoding } = recipeOf(picture);
    const ext = EXTENSIONS[encoding.type];
    return {
      name: (typed) => (typed ? addSuffix(typed, `-${index + 1}`, ext) : buildOutputName(picture.name, suffix, ext)),
      make: () => inWorker('toDataUri', scene, encoding),
    };
  });
  return { defaultName: datedName(word), outputs };
}
