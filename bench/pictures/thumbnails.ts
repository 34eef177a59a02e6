/*
 * Times the making of a thumbnail from a 12-megapixel JPEG beside a plain sharp resize of the same
 * file. Both run in turn within each round, so a machine that slows down midway touches both lists
 * alike, and the medians are reported together with the aim.
 */
import { mkdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { generateThumbnailBytes } from '#main/files/thumbnails';
import { grainyPicture } from '#main/testing/pictures';
import { median, useTemporaryStore } from '../tools';

const TIMES = 41;

export const measurements = [
  {
    name: 'a new thumbnail of a photo',
    async run() {
      const folder = join(useTemporaryStore(), 'photos');
      mkdirSync(folder);
      const photo = join(folder, 'photo.jpg');
      await grainyPicture(4000, 3000, 20).toFile(photo);
      const durations: [number[], number[]] = [[], []];
      for (let index = 0; index < TIMES; index++) {
        // The index counts as seconds since 1970, so each round gives the photo a modification
        // time it has not had before.
        utimesSync(photo, index, index); // a changed file needs another thumbnail
        let start = performance.now();
        await generateThumbnailBytes(photo);
        durations[0].push(performance.now() - start);
        start = performance.now();
        await sharp(photo).resize(360, 360, { fit: 'inside' }).jpeg({ quality: 85 }).toBuffer();
        durations[1].push(performance.now() - start);
      }
      const [value = 0, reference = 0] = durations.map(median);
      return { value, reference, unit: 'ms', aim: 'at most 1.2 times' };
    },
  },
];
