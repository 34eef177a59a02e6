/*
 * Builds the material for measuring a canvas: a layout of repeated chains in a grid, and a bundle
 * of one of this folder's scripts that is run in a page.
 */
import { join } from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { root } from '#e2e/application';
import { CLOUD_MODELS, type Layout } from '#e2e/canvas/canvasPages';

/** Chains of six nodes and eight edges, of texts and pictures */
export function largeLayout(count: number): Required<Layout> {
  const TYPES = ['textInput', 'aiText', 'refImage', 'text2img', 'img2img', 'imageResult'];
  const CHAIN = [
    [0, 1, 'input'],
    [0, 3, 'text-input'],
    [1, 3, 'text-input'],
    [1, 4, 'text-input'],
    [2, 3, 'image-input'],
    [2, 4, 'image-input'],
    [3, 4, 'image-input'],
    [4, 5, 'input'],
  ] as const;
  const nodes = Array.from({ length: count }, (_, index): Layout['nodes'][number] => {
    const data = { text: '一把青瓷茶壶，放在木桌上，自然光' };
    // Four chains to a row: node 30 begins a chain at x 1920 and y 420.
    return [TYPES[index % 6] as string, (index % 24) * 320, Math.floor(index / 24) * 420, data];
  });
  // Chain 2 turns the link 3 to 4 into 15 to 16. A count that six does not divide leaves its last
  // nodes without edges, as 498 and 499 of 500.
  const edges = Array.from({ length: count / 6 }, (_, chain) =>
    CHAIN.map(([from, to, handle]): [number, number, string] => [chain * 6 + from, chain * 6 + to, handle]),
  );
  return { project: { title: '大画布', ...CLOUD_MODELS }, nodes, edges: edges.flat() };
}

/** Runs a file of this folder in the page, with all that it imports. */
export async function addScript(page: Page, name: string): Promise<void> {
  const { outputFiles } = await build({
    entryPoints: [join(root, 'bench/canvas', name)],
    bundle: true,
    minify: true,
    write: false,
    define: { __VUE_OPTIONS_API__: 'true', __VUE_PROD_DEVTOOLS__: 'false' },
  });
  await page.evaluate(outputFiles[0]?.text ?? '');
}
