// A large canvas in the editor, beside the same widget with plain cards.
import type { Page } from 'playwright-core';
import { type Layout, layOut } from '#e2e/canvas/canvasPages';
import { openAddress, startSignedIn } from '#e2e/signedIn';
import { importProjects } from '#main/canvas/exchange/importProjects';
import { median, medianTime, useTemporaryStore } from '../tools';
import { openAndMove, type Shown, watchOneRun } from './inPage';
import { addScript, largeLayout } from './setUp';

const NODES = 300;
/**
 * Also counts the chains run for the arrival, so it must not exceed the layout's NODES / 6 = 50.
 */
const ROUNDS = 5;

/**
 * The ids are the positions in the layout written as text, so an edge from 6 to 7 joins the cards
 * '6' and '7'.
 */
async function addPlainGraph(page: Page, { nodes, edges }: Required<Layout>): Promise<Shown> {
  await addScript(page, 'plainGraph.ts');
  return {
    plain: [
      nodes.map(([, x, y], index) => ({ id: `${index}`, position: { x, y } })),
      edges.map(([source, target], index) => ({ id: `edge-${index}`, source: `${source}`, target: `${target}` })),
    ],
  };
}

async function measureEditor() {
  const { page, cloud, stop } = await startSignedIn();
  await cloud.control('PATCH /timing', { image_ms: 0 });
  await page.setViewportSize({ width: 1280, height: 800 });
  const layout = largeLayout(NODES);
  const editor = { address: `/canvas/${await layOut(page, layout)}` };
  const plain = await addPlainGraph(page, layout);
  await page.evaluate(openAndMove, [editor, NODES] as const); // loads the code and the widget's styles

  const rounds = [];
  for (let round = 0; round < ROUNDS; round++) {
    // Both are opened in turn within a round, so that a machine growing slower or faster weighs on
    // both medians alike.
    const ours = await page.evaluate(openAndMove, [editor, NODES] as const);
    rounds.push({ ours, plain: await page.evaluate(openAndMove, [plain, NODES] as const) });
  }
  // The last round closed the canvas, and the runs need its cards once more.
  await openAddress(page, editor.address);
  await page.locator('.vue-flow__transformationpane[style*="scale(0."]').waitFor({ state: 'attached' });
  await page.waitForTimeout(2000); // the opening has ebbed away
  const arrivals = [];
  for (let chain = 0; chain < ROUNDS; chain++) {
    // Another chain each time, since a card that already shows its picture would end the wait at
    // once.
    arrivals.push(await page.evaluate(watchOneRun, chain));
    await page.waitForTimeout(500); // its card settles
  }
  // The median passes over a single slow run, while the maximum lets one run that touched two
  // cards show.
  const arrival = {
    longest: median(arrivals.map(({ longest }) => longest)),
    cards: Math.max(...arrivals.map(({ cards }) => cards)),
  };
  await stop();
  return { rounds, arrival };
}

/**
 * Holds the promise and not its result, so that the six measurements share one run of the editor
 * even if they ask before it ends. A failure is kept as well.
 */
let measured: ReturnType<typeof measureEditor> | undefined;
function inEditor() {
  measured ??= measureEditor();
  return measured;
}

/**
 * Each side gets its own median, so value and reference may stem from different rounds.
 */
const besidePlainCards = (what: 'opening' | 'dragging' | 'panning' | 'panningNear', aim: string) => async () => {
  const { rounds } = await inEditor();
  const value = median(rounds.map(({ ours }) => ours[what]));
  return { value, reference: median(rounds.map(({ plain }) => plain[what])), unit: 'ms', aim };
};

function importing() {
  useTemporaryStore();
  const nodes = largeLayout(500).nodes.map(([type, position_x, position_y, data]) => ({
    type,
    position_x,
    position_y,
    data,
  }));
  // A ring: 499 leads back to 0, and from 500 on the pairs repeat, so the last 300 edges double
  // the first 300.
  const edges = Array.from({ length: 800 }, (_, index) => ({
    source_node_index: index % 500,
    target_node_index: (index + 1) % 500,
    source_handle: 'output',
    target_handle: 'input',
  }));
  const text = JSON.stringify({ schemaVersion: 1, projects: [{ title: '大画布', nodes, edges }] }, null, 2);
  // Parsing counts as part of the time, and gives each import objects of its own.
  return { value: medianTime(5, () => importProjects(JSON.parse(text))), unit: 'ms', aim: 'at most 200 ms' };
}

export const measurements = [
  {
    name: `opening a canvas of ${NODES} nodes until all cards stand`,
    run: besidePlainCards('opening', 'at most 3 times'),
  },
  { name: 'a frame while a node is dragged on it', run: besidePlainCards('dragging', 'at most 1.5 times') },
  { name: 'a frame while it is panned', run: besidePlainCards('panning', 'at most 1.5 times') },
  { name: 'the same at full size', run: besidePlainCards('panningNear', 'at most 1.5 times') },
  {
    name: 'the longest task while a status and a result arrive at one node',
    run: async () => ({ value: (await inEditor()).arrival.longest, unit: 'ms', aim: 'at most 50 ms' }),
  },
  {
    name: 'cards that change meanwhile',
    run: async () => ({ value: (await inEditor()).arrival.cards, unit: 'cards', aim: '1' }),
  },
  { name: 'the block of the back end while a project of 500 nodes and 800 edges comes in', run: importing },
];
