/*
 * Makes small pictures in memory, passes them through preparePublished and reads the results back
 * with sharp. A result either keeps its format, with `compressed` false, or is a JPEG made because
 * the limit was passed. Several limits are the length of a file just made, which puts them exactly
 * on the border between the two.
 */
import { randomBytes } from 'node:crypto';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { plainPicture } from '#main/testing/pictures';
import { preparePublished } from './images';

const PLACE = { IFD0: { Make: 'Camera' }, IFD3: { GPSLatitudeRef: 'N', GPSLatitude: '31/1 14/1 0/1' } };
const XMP = '<x:xmpmeta xmlns:x="adobe:ns:meta/"/>';

test.each(['jpeg', 'png', 'webp'] as const)('a photo as %s is published upright, without its notes', async (format) => {
  const photo = await plainPicture(200, 100, 'teal')
    .withExif(PLACE)
    .withXmp(XMP)
    .withMetadata({ orientation: 6 })
    .toFormat(format)
    .toBuffer();
  // Without this, notes that never got into the photo would pass for notes taken out.
  expect(await sharp(photo).metadata()).toMatchObject({ exif: expect.anything(), xmp: expect.anything() });
  const published = await preparePublished(photo, photo.length);
  if ('error' in published) throw new Error(published.error);
  const { exif, xmp, ...found } = await sharp(published.bytes).metadata();
  expect([published.compressed, exif, xmp]).toEqual([false, undefined, undefined]);
  // Orientation 6 asks for a quarter turn, so 200 by 100 must come out as 100 by 200.
  expect(found).toMatchObject({ format, width: 100, height: 200 });
});

test('a PNG loses its notes also where they are text', async () => {
  const png = await plainPicture(8, 8, 'teal').png().toBuffer();
  const notes = Buffer.from('AAAAGXRFWHRSYXcgcHJvZmlsZSB0eXBlIGV4aWYAR1BTIBhRyA==', 'base64'); // "Raw profile type exif"
  // The first 33 bytes are the PNG signature (8) and the IHDR chunk (25), which has to come first;
  // the text chunk goes in right behind it.
  const published = await preparePublished(Buffer.concat([png.subarray(0, 33), notes, png.subarray(33)]), 1000);
  if ('error' in published) throw new Error(published.error);
  expect((await sharp(published.bytes).metadata()).comments).toBeUndefined();
});

test('an animation without its notes still moves', async () => {
  const frames = await Promise.all(['teal', 'coral'].map((color) => plainPicture(8, 8, color).png().toBuffer()));
  // The XMP forces the redrawing: without notes the bytes would come back untouched, and a lost
  // frame could not show.
  const animation = await sharp(frames, { join: { animated: true } })
    .withXmp(XMP)
    .webp()
    .toBuffer();
  const published = await preparePublished(animation, 10_000);
  if ('error' in published) throw new Error(published.error);
  const { pages, xmp } = await sharp(published.bytes, { animated: true }).metadata();
  expect([pages, xmp]).toEqual([2, undefined]);
});

test('a picture at the limit stays; one byte more makes it an upright JPEG on white', async () => {
  const clear = plainPicture(200, 100, '#0000', 4).png({ compressionLevel: 0 });
  const png = await clear.toBuffer();
  expect(await preparePublished(png, png.length)).toEqual({ bytes: png, compressed: false });

  const turned = await clear.withMetadata({ orientation: 6 }).toBuffer();
  const fitted = await preparePublished(turned, turned.length - 1);
  if ('error' in fitted) throw new Error(fitted.error);
  const { data, info } = await sharp(fitted.bytes).raw().toBuffer({ resolveWithObject: true });
  // The first byte is the red of the first pixel: 255 once the transparent black has been laid on
  // white.
  expect([fitted.compressed, info.width, info.height, data[0]]).toEqual([true, 100, 200, 255]);
});

test('the quality goes down only as far as it must, and not without end', async () => {
  const noise = sharp(randomBytes(100 * 100 * 3), { raw: { width: 100, height: 100, channels: 3 } });
  const png = await noise.png().toBuffer();
  // Same pixels and quality as the second step of preparePublished, so this length is a limit that
  // 85 misses and 70 meets exactly.
  const middling = await sharp(png).jpeg({ quality: 70 }).toBuffer();
  expect(await preparePublished(png, middling.length)).toEqual({ bytes: middling, compressed: true });
  expect(await preparePublished(png, 500)).toEqual({ error: 'still_too_large' });
  // 600 bytes exceed the limit, so decoding is tried and fails at each quality; within the limit
  // they would come back unchanged.
  expect(await preparePublished(new Uint8Array(600), 500)).toEqual({ error: 'cannot_decode' });
});
