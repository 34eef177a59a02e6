/*
 * Builds one small graph and reads it through the upstream functions, to fix which values reach a
 * node and in what order. Most edges end at `target`; one ends at `frames`, for the video input.
 */
import { expect, test } from 'vitest';
import { openTestProject } from '../testing';
import { getUpstreamData, getUpstreamImageSources, getUpstreamImagesByHandle, getUpstreamVideo } from './upstream';

test('values arrive in the order of the edges, each from its own output', () => {
  const { open } = openTestProject({
    nodes: {
      target: ['aiVideo'],
      slices: [
        'promptSlice',
        {
          rows: [
            { id: 'a', text: '甲' },
            { id: 'b', text: '乙' },
          ],
        },
      ],
      seen: ['imageRecognition', { result: '一把壶' }],
      rewritten: ['aiText', { text: '原文', result: '改写' }],
      frames: ['videoFrames', { frames: [{ id: 'first', time: 0, path: 'frame.png' }] }],
      photo: ['refImage', { image_path: 'photo.png' }],
      video: ['aiVideo', { video_url: 'https://video', result_path: 'video.mp4' }],
      foreign: ['foreign', { text: '不明' }],
    },
    edges: [
      ['rewritten', 'target', 'text-input'],
      ['slices', 'target', 'text-input', 'output-b'],
      ['slices', 'target', 'text-input', 'output-deleted'],
      ['seen', 'target', 'text-input'],
      ['foreign', 'target', 'text-input'],
      ['frames', 'target', 'image-input', 'output-first'],
      ['photo', 'target', 'last-frame-input'],
      ['photo', 'target', 'image-input'],
      ['video', 'frames', 'video-input'],
    ],
  });
  // `rewritten` gives its result rather than its text. The edge from `output-deleted` matches no
  // row and `foreign` gives nothing, so both drop out without leaving a gap. `photo` counts twice,
  // once for each of its edges.
  expect(getUpstreamData(open, 'target')).toEqual({
    texts: ['改写', '乙', '一把壶'],
    demandTexts: ['改写', '乙'],
    recognitionTexts: ['一把壶'],
    images: ['frame.png', 'photo.png', 'photo.png'],
  });
  expect(getUpstreamImagesByHandle(open, 'target', 'last-frame-input')).toEqual(['photo.png']);
  // `frames` arrives at the same input but has dynamic outputs, and the other edge of `photo` ends
  // at another handle.
  expect(getUpstreamImageSources(open, 'target')).toEqual([{ nodeId: 'photo', handle: 'output' }]);
  // The web address comes before the file. The video does not count as an image, although its node
  // has a `result_path`.
  expect([getUpstreamVideo(open, 'frames'), getUpstreamData(open, 'frames').images]).toEqual([
    ['https://video', 'video.mp4'],
    [],
  ]);
});
