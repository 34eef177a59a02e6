/*
 * Checks how the slide size is chosen and how project names turn into file names. The table also
 * compares the reported lines, so a wanted format must decide without a report.
 */
import { expect, test } from 'vitest';
import { chooseCanvas, presentationFileName } from './project';

// In the fourth row commas and spaces both separate the numbers, and 562.5 rounds to 563.
test.each([
  { why: 'a wanted format', format: 'banner', svg: '<svg viewBox="0 0 1280 720">', size: '1920x1080' },
  { why: 'an unknown wanted format', format: 'x', svg: '<svg viewBox="0 0 1080 1920">', size: '1280x720' },
  { why: 'a standard viewBox', svg: '<svg viewBox="0 0 1080 1920">', size: '1080x1920', line: 'canvas format: Story' },
  { why: 'a size of its own', svg: '<svg viewBox=" 0,0, 1000 562.5">', size: '1000x563', line: '1000 x 563 px' },
  { why: 'no size', svg: '<svg viewBox="0 0 0 0">', size: '1280x720', line: 'Using default format: PPT 16:9' },
  { why: 'single quotes', svg: "<svg viewBox='0 0 9 9'>", size: '1280x720', line: 'Using default format: PPT 16:9' },
])('the slides take their size from $why', ({ format, svg, size, line }) => {
  const lines: string[] = [];
  const { width, height } = chooseCanvas(format, Buffer.from(svg), (text) => lines.push(text));
  expect(`${width}x${height}`).toBe(size);
  expect(lines).toEqual(line ? [expect.stringContaining(line)] : []);
});

test('every project name gives a file name', () => {
  const time = new Date('2025-03-14T09:30:05Z');
  expect(presentationFileName('../Q1: "A|B"', time)).toBe('.._Q1_ _A_B__20250314_093005.pptx');
  // Each of these characters takes three bytes in UTF-8, so 66 of the 250 fit into 200 bytes; the
  // time and the extension add 21, which makes 219.
  expect(Buffer.byteLength(presentationFileName('季'.repeat(250), time))).toBeLessThan(255);
});
