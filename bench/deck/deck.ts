/*
 * Builds 40 pages of text and random pictures, then times packing them into a zip beside deflating
 * the same bytes alone, so that the ratio shows what the packing adds.
 */
import { randomBytes } from 'node:crypto';
import { deflateRawSync } from 'node:zlib';
import { createZip, type ZipEntry } from '#skills/deckwright/pptx/zip';
import { compareTimes } from '../tools';

/** Pages as a finished presentation holds them: drawn text, and pictures as Base64. */
function createPages(): ZipEntry[] {
  const line = (index: number) =>
    `<text x="${index % 997}" y="${(index * 31) % 719}" font-size="24">第 ${index} 行</text>\n`;
  return Array.from({ length: 40 }, (_, page) => {
    const drawing = Array.from({ length: 2000 }, (_, index) => line(page * 2000 + index)).join('');
    // Random bytes leave deflate little to gain beyond what Base64 added.
    const picture = `<image href="data:image/jpeg;base64,${randomBytes(500_000).toString('base64')}"/>`;
    return { name: `ppt/media/image${page + 1}.svg`, data: Buffer.from(`<svg>${drawing}${picture}</svg>`) };
  });
}

export const measurements = [
  {
    name: 'createZip, 40 pages with pictures',
    async run() {
      const pages = createPages();
      const deflateAll = () => {
        for (const { data } of pages) deflateRawSync(data);
      };
      return { ...compareTimes(5, () => createZip(pages), deflateAll), aim: 'at most 1.5 times the bare deflate' };
    },
  },
];
