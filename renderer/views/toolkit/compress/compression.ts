/*
 * Turns the compression settings into a recipe for one picture: the scene to paint and the
 * encoding to write.
 */
import type { Recipe } from '../frame/outputs';
import type { Picture } from '../frame/pictureList';
import { sceneOf } from '../painting/scene';

export interface Compression {
  quality: number;
  resize: boolean;
  maxSize: number;
  outputFormat: 'keep' | 'jpeg' | 'webp';
}

export function compressionRecipe(picture: Picture, { quality, resize, maxSize, outputFormat }: Compression): Recipe {
  // Under `keep` only PNG stays PNG; any other source, WebP included, becomes JPEG.
  const kept = picture.ext === 'png' ? 'png' : 'jpeg';
  return {
    scene: sceneOf(picture, resize ? maxSize : undefined),
    encoding: { type: `image/${outputFormat === 'keep' ? kept : outputFormat}`, quality },
  };
}
