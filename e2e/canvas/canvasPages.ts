// What the tests of the canvas share: projects laid out through the bridge, and the editor's parts by their names.
import type { Locator, Page } from 'playwright-core';
import { getDefaultNodeData } from '#common/canvasNodeTypes';
import type { CanvasProjectInput, NodeData } from '#common/records/canvas';
import { openAddress } from '../signedIn';

export const CLOUD_MODELS = {
  text_provider_id: 'cloud:default',
  text_model_id: 'gpt-4o-mini#@标准线路',
  image_provider_id: 'cloud:default',
  image_model_id: 'gpt-image-2#@标准线路',
  vision_provider_id: 'cloud:default',
  vision_model_id: 'qwen-vl-max#@标准线路',
};

export interface Layout {
  project: CanvasProjectInput;
  nodes: [type: string, x: number, y: number, data?: NodeData][];
  /** Places in `nodes`, and the handles */
  edges?: [source: number, target: number, targetHandle: string, sourceHandle?: string][];
}

/** Answers the project's id. */
export function layOut(page: Page, { project, nodes, edges = [] }: Layout): Promise<string> {
  // The defaults are merged here because the function given to `evaluate` runs in the browser and
  // cannot reach this module's imports. A test's own `data` is spread last, so its fields win over
  // the defaults.
  const inputs = nodes.map(([type, position_x, position_y, data]) => {
    return { type, position_x, position_y, data: { ...getDefaultNodeData(type), ...data } };
  });
  return page.evaluate(
    async ([project, inputs, edges]) => {
      const { id } = await api.canvas.invoke('createProject', project);
      const ids: string[] = [];
      // One node at a time, so that `ids[n]` is the id of `nodes[n]`. The edges depend on this, as
      // they name their ends by place.
      for (const input of inputs) ids.push((await api.canvas.invoke('createNode', id, input)).id);
      // `[0, 1, 'input']` runs from `output` of the first node to `input` of the second. A fourth
      // entry such as `output-s2` picks another output.
      for (const [source, target, target_handle, source_handle = 'output'] of edges) {
        const ends = { source_node_id: ids[source] ?? '', target_node_id: ids[target] ?? '' };
        await api.canvas.invoke('createEdge', id, { ...ends, source_handle, target_handle });
      }
      return id;
    },
    [project, inputs, edges] as const,
  );
}

export async function openLayout(page: Page, layout: Layout): Promise<string> {
  const id = await layOut(page, layout);
  await openAddress(page, `/canvas/${id}`);
  // The button with the project's title shows that the editor has this project open, so callers
  // can use its cards at once.
  await page.getByRole('button', { name: layout.project.title, exact: true }).waitFor();
  return id;
}

export const storedNodes = (page: Page, id: string) => page.evaluate((id) => api.canvas.invoke('listNodes', id), id);
export const storedEdges = (page: Page, id: string) => page.evaluate((id) => api.canvas.invoke('listEdges', id), id);

/** By its label and number, such as "文生图" and 2 */
export function cardOf(page: Page, label: string, number = 1): Locator {
  return page
    .locator('.node-card')
    .filter({ has: page.getByRole('heading', { name: label, exact: true }) })
    .filter({ has: page.getByText(`#${number}`, { exact: true }) });
}

/** Takes a line from an output to an input, and keeps the button down. */
export async function dragLine(from: Locator, to: Locator, targetHandle: string) {
  await from.locator('.node-handle.source').hover();
  await from.page().mouse.down();
  const handle = to.locator(`[data-handleid="${targetHandle}"]`);
  const box = await handle.boundingBox();
  if (!box) throw new Error(`No handle ${targetHandle}`);
  // Moving in four steps gives the editor several mouse moves to follow, as a real drag does,
  // instead of one jump to the middle of the handle.
  await from.page().mouse.move(box.x + box.width / 2, box.y + box.height / 2, { steps: 4 });
  // Returns only once the editor has marked this very handle as the one being connected. The
  // caller can then look at that state or let the button go.
  await handle.and(from.page().locator('.vue-flow__handle-connecting')).waitFor();
  return handle;
}
