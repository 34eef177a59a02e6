// Arranging a large canvas and taking key frames, each beside the bare work.
import { join } from 'node:path';
import { storedFileUrl } from '#common/localFile';
import { root } from '#e2e/application';
import { openLayout, storedEdges, storedNodes } from '#e2e/canvas/canvasPages';
import { type SignedIn, startSignedIn } from '#e2e/signedIn';
import { median } from '../tools';
import { addScript, largeLayout } from './setUp';
import { arrange, extractAlone, extractOnCard } from './studioInPage';

const NODES = 300;
const FRAMES = 20;
const ROUNDS = 5;

type Round = () => Promise<{ value: number; reference: number }>;

/**
 * Starts an application of its own for one measurement. prepare runs once and untimed; the round
 * it answers is then repeated on the same page, so each round must leave the page ready for the
 * next.
 */
async function measure(prepare: (running: SignedIn) => Promise<Round>) {
  const running = await startSignedIn({ dialogs: [] });
  await running.page.setViewportSize({ width: 1280, height: 800 });
  const runRound = await prepare(running);
  const rounds = [];
  for (let round = 0; round < ROUNDS; round++) rounds.push(await runRound());
  await running.stop();
  const value = median(rounds.map((round) => round.value));
  return { value, reference: median(rounds.map((round) => round.reference)), unit: 'ms', aim: 'at most 2 times' };
}

async function arranging({ page }: SignedIn): Promise<Round> {
  const id = await openLayout(page, largeLayout(NODES));
  // The store's ids, since arrange hands the library the cards' data-id, and the edges must name
  // the same nodes.
  const edges = (await storedEdges(page, id)).map((edge) => ({
    source: edge.source_node_id,
    target: edge.target_node_id,
  }));
  await addScript(page, 'plainLayout.ts');
  const labels = ['左到右整理', '上到下整理'];
  return async () => {
    // reverse turns the array itself around, so the rounds alternate, beginning with the second
    // label. arrange waits until a card has moved, and asking twice for the same arrangement could
    // leave it waiting for ever.
    const [label = ''] = labels.reverse();
    await page.getByText('整理布局', { exact: true }).click();
    await page.getByText(label).hover();
    return page.evaluate(arrange, [label, edges] as const);
  };
}

async function extracting(running: SignedIn): Promise<Round> {
  const { page } = running;
  const id = await openLayout(page, {
    project: { title: '关键帧' },
    nodes: [
      ['videoInput', 0, 0],
      ['videoFrames', 320, 0, { count: FRAMES }],
    ],
    edges: [[0, 1, 'video-input']],
  });
  // The answer has to stand ready before the click that asks for a file.
  running.application.answerDialogs(join(root, 'cloud-standin/files/video.mp4'));
  await page.getByText('点击或拖入视频').click();
  await page.locator('video').waitFor();
  return async () => {
    const value = await page.evaluate(extractOnCard);
    const [video, stills] = await storedNodes(page, id);
    // Read only after the card is done, so that the reference seeks the very times the card took.
    // Without stored frames it would seek none.
    const times = stills?.data.frames?.map(({ time }) => time) ?? [];
    const url = storedFileUrl(video?.data.video_path ?? '');
    return { value, reference: await page.evaluate(extractAlone, [url, times] as const) };
  };
}

export const measurements = [
  { name: `arranging ${NODES} nodes until all stand in their new places`, run: () => measure(arranging) },
  { name: `${FRAMES} key frames of a video, stored`, run: () => measure(extracting) },
];
