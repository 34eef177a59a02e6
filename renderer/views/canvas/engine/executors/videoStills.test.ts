/*
 * Checks which moments of a video are taken as frames, and what the two nodes that use them do
 * with the frames. The node tests connect a video input to the node under test and replace the
 * video services and the model with fakes, then look at the calls made and the data stored. The
 * fake extraction still asks the real computeTimes for its moments, so the settings of a node show
 * in the frames it gets.
 */
import { expect, test, vi } from 'vitest';
import type { NodeData } from '#common/records/canvas';
import { fakeServices, openTestProject } from '../../testing';
import type { EngineServices } from '../executor';
import { executeSingleNode } from '../runs';
import { computeTimes } from '../video/frameTimes';
import type { VideoServices } from '../video/videoServices';

// The ends keep a margin of a hundredth of the duration, at most 0.1 s: 0.05 for 5 s, 0.1 for 10 s
// and for 60 s. Four uniform frames of 10 s are therefore 9.8 / 3 = 3.267 s apart. An interval of
// 0.01 s is widened to 0.2 s, and maxFrames cuts the list at five.
test.each([
  { duration: 10, options: {}, times: [0.1, 3.367, 6.633, 9.9] },
  { duration: 10, options: { count: 1 }, times: [5] },
  { duration: 10, options: { mode: 'first_last' }, times: [0.1, 9.9] },
  { duration: 5, options: { mode: 'interval' }, times: [0.05, 2.05, 4.05] },
  { duration: 60, options: { mode: 'interval', intervalSec: 0.01 }, times: [0.1, 0.3, 0.5, 0.7, 0.9] },
  { duration: 1, options: { mode: 'interval', intervalSec: 0.985 }, times: [0.01, 0.99] },
  { duration: Number.NaN, options: {}, times: [0] },
])('frames of $duration s with $options', ({ duration, options, times }) => {
  expect(computeTimes(duration, { maxFrames: 5, ...options }).map((time) => Number(time.toFixed(3)))).toEqual(times);
});

/**
 * Runs one node behind a ten-second film in which every frame has the same data URL, and returns
 * the stored data with the portions that were sent.
 */
async function run(type: string, data: NodeData, dataUrl: string, fakes: Partial<EngineServices> = {}) {
  const { open, stored } = openTestProject({
    nodes: { source: ['videoInput', { video_path: 'film.mp4' }], node: [type, data] },
    edges: [['source', 'node', 'video-input']],
  });
  const portions: [ids: string[], hasMore: boolean][] = [];
  const video: Partial<VideoServices> = {
    async *extractFrames(_addresses, options) {
      yield* computeTimes(10, options).map((time) => ({ time, dataUrl }));
    },
    // Answers with the files of all portions so far, because the node takes its paths from the
    // answer to the last call alone.
    async saveNodeFrames(_project, _node, frames, hasMore) {
      portions.push([frames.map(({ id }) => id), hasMore]);
      return portions.flatMap(([ids]) => ids.map((id) => ({ id, path: `${id}.png` })));
    },
  };
  await executeSingleNode(open, 'node', fakeServices({ ...fakes, video: video as VideoServices }));
  return { data: stored('node'), portions };
}

test('large frames go to the back end in portions', async () => {
  // Two frames make 30 million characters and fit into one portion of 32 million. The third would
  // make 45 million, so f0 and f1 leave first and f2 goes with the closing call.
  const { data, portions } = await run('videoFrames', { count: 3 }, 'x'.repeat(15_000_000));
  expect(portions).toEqual([
    [['f0', 'f1'], true],
    [['f2'], false],
  ]);
  expect(data?.frames?.at(-1)).toEqual({ id: 'f2', time: 9.9, path: 'f2.png' });
});

test('frames that arrive after their node was deleted are removed again', async () => {
  const { open } = openTestProject({
    nodes: { source: ['videoInput', { video_path: 'film.mp4' }], node: ['videoFrames'] },
    edges: [['source', 'node', 'video-input']],
  });
  const video: Partial<VideoServices> = {
    async *extractFrames() {
      yield { time: 0, dataUrl: 'frame' };
    },
    // The node disappears while its frames are being saved, after the loop's own check, so only
    // the check that follows the last portion can notice it.
    saveNodeFrames: () => open.removeNode('node').then(() => [{ id: 'f0', path: 'f0.png' }]),
    deleteNodeImage: vi.fn(async () => ({ ok: true })),
  };
  await executeSingleNode(open, 'node', fakeServices({ video: video as VideoServices }));
  expect(video.deleteNodeImage).toHaveBeenCalledWith(open.project.id, 'node');
});

// 30 is lowered to 12 and 1 is raised to 2, whereas 0 counts as not set and gives the default of
// 8.
test.each([
  { frameLimit: 30, shown: 12 },
  { frameLimit: 1, shown: 2 },
  { frameLimit: 0, shown: 8 },
])('a limit of $frameLimit shows the model $shown frames, compressed or not', async ({ frameLimit, shown }) => {
  const callModel = vi.fn<EngineServices['callModel']>(async () => ' a\nb ');
  const settings = { frameLimit, mode: 'storyboard', output_lang: 'en' };
  const { data } = await run('videoReverse', settings, 'frame', { callModel });
  const [system, user] = callModel.mock.calls[0]?.[1] ?? [];
  // The user message holds the introduction as its first part, hence one part more than there are
  // frames. Trimming takes the outer spaces of the answer and keeps its line break.
  expect([system?.content, user?.content?.length, data?.result]).toEqual([
    expect.stringContaining('film director'),
    shown + 1,
    'a\nb',
  ]);
});
