/*
 * Checks the recognition of pictures sent as text or bytes with made-up beginnings, so that no
 * real files are needed.
 */
import { expect, test } from 'vitest';
import { imageTypeOfBase64, looksLikeBase64, pictureExtension, splitDataUrl } from './imageData';

// Sixteen letters are decoded, which give the 12 bytes that the signatures read. "BMW is no
// picture" has the right first letters but no zeros at bytes 6 to 9; for "图片" `atob` throws, which
// must come out as undefined.
test.each([
  ['iVBORw0KGgoAAAANSUhEUg', 'image/png'],
  ['/9j/4AAQSkZJRgABAQ', 'image/jpeg'],
  ['_9j_4AAQSkZJRgABAQ', 'image/jpeg'],
  ['R0lGODlhAQABAA==', 'image/gif'],
  [btoa('RIFF\n\0\0\0WEBPVP8 '), 'image/webp'],
  [btoa('RIFF\n\0\0\0WAVEfmt '), undefined],
  [btoa('BMW is no picture'), undefined],
  ['图片', undefined],
])('tells the type of %s', (base64, type) => {
  expect(imageTypeOfBase64(base64)).toBe(type);
});

// In the SVG case the comment has to go first. The entity's ">" then ends the declaration early,
// and the "]>" left over is skipped letter by letter.
test.each([
  ['\xff\xd8\xff\xe0', 'jpg'],
  ['GIF89a', 'gif'],
  ['\xef\xbb\xbf<?xml version="1.0"?>\n<!-- a -> b -->\n<!DOCTYPE svg [<!ENTITY a "b">]>\n<svg xmlns="">', 'svg'],
  ['<?xml version="1.0"?><Error><Code>AccessDenied</Code></Error>', undefined],
  ['<!DOCTYPE html><html><body><svg>', undefined],
])('a file that begins with %j ends in %s', (start, extension) => {
  expect(pictureExtension(Uint8Array.from(start, (letter) => letter.charCodeAt(0)))).toBe(extension);
});

// The path is long enough and fails by its dot alone.
test('tells picture data from short texts and paths, however long it is', () => {
  const texts = ['A'.repeat(255), `${'A'.repeat(256)}\n`, `/${'a'.repeat(300)}.png`, 'a/+_'.repeat(5_000_000)];
  expect(texts.map(looksLikeBase64)).toEqual([false, true, false, true]);
});

test('takes the header off a data URL', () => {
  expect(splitDataUrl('data:image/SVG+xml;charset=utf-8;base64,QQ')).toEqual({
    mimeType: 'image/svg+xml',
    base64: 'QQ',
  });
  expect(splitDataUrl('QQ')).toEqual({ mimeType: '', base64: 'QQ' });
});
