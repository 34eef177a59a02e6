import { randomBytes } from 'node:crypto';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { plainPicture } from '#main/testing/pictures';
import { maybeCompress } from './images';

test('a picture at the limit stays; one byte more makes it an upright JPEG on white', async () => {
  const clear = plainPicture(200, 100, '#0000', 4);
  const png = await clear.withMetadata({ orientation: 6 }).png({ compressionLevel: 0 }).toBuffer();
  expect(await maybeCompress(png, png.length)).toEqual({ bytes: png, compressed: false });

  const fitted = await maybeCompress(png, png.length - 1);
  if ('error' in fitted) throw new Error(fitted.error);
  const { data, info } = await sharp(fitted.bytes).raw().toBuffer({ resolveWithObject: true });
  expect([fitted.compressed, info.width, info.height, data[0]]).toEqual([true, 100, 200, 255]);
});

test('the quality goes down only as far as it must, and not without end', async () => {
  const noise = sharp(randomBytes(100 * 100 * 3), { raw: { width: 100, height: 100, channels: 3 } });
  const png = await noise.png().toBuffer();
  const middling = await sharp(png).jpeg({ quality: 70 }).toBuffer();
  expect(await maybeCompress(png, middling.length)).toEqual({ bytes: middling, compressed: true });
  expect(await maybeCompress(png, 500)).toEqual({ error: 'still_too_large' });
  expect(await maybeCompress(new Uint8Array(600), 500)).toEqual({ error: 'cannot_decode' });
});
