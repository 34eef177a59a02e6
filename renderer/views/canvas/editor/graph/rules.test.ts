/*
 * Pins the editor's graph rules: which handles may be joined, where a dragged node snaps, where a
 * new card lands and how nodes are numbered. The connection cases use a small test project; the
 * others pass plain lists to the functions.
 */
import { expect, test } from 'vitest';
import type { CanvasNode, NodePosition } from '#common/records/canvas';
import { openTestProject } from '../../testing';
import { canConnect, findFreePlace, findSnapTop, numberNodes } from './rules';

test.each([
  { why: 'a row into a text input', from: 'promptSlice:output-x1', to: 'text2img:text-input', can: true },
  { why: 'a picture into a text input', from: 'refImage:output', to: 'text2img:text-input', can: false },
  { why: 'a reference into a result', from: 'refImage:output', to: 'imageResult:input', can: false },
  { why: 'a node into itself', from: 'aiText:output', to: 'aiText:input', can: false },
  { why: 'handles that neither node has', from: 'aiText:output-x1', to: 'text2img:input', can: false },
])('$why: $can', ({ from, to, can }) => {
  // The part before the colon serves as both node id and type. For the node into itself both keys
  // are the same, so the project holds a single node.
  const [source_node_id = '', source_handle = ''] = from.split(':');
  const [target_node_id = '', target_handle = ''] = to.split(':');
  const { open } = openTestProject({
    nodes: { [source_node_id]: [source_node_id], [target_node_id]: [target_node_id] },
  });
  expect(canConnect(open, { source_node_id, source_handle, target_node_id, target_handle })).toBe(can);
});

test('a node snaps to the nearest other top within less than 8 px, the older of two', () => {
  const nodes = [104, 100, 300].map((position_y, index) => ({ id: `${index}`, position_x: 0, position_y }));
  // 93 is 7 from 100 and snaps; 92 is 8 away and does not. 102 lies 2 from both, so 104 wins as
  // first in the list. At 300 only the dragged node itself would match.
  expect([93, 92, 102, 101, 300].map((top) => findSnapTop(nodes, '2', top))).toEqual([
    100,
    undefined,
    104,
    100,
    undefined,
  ]);
});

test('a new card hides no corner of another, also where an earlier one has gone', () => {
  const nodes: NodePosition[] = [{ id: 'far', position_x: 500, position_y: 900 }];
  const add = (id: string) => {
    const { x, y } = findFreePlace(nodes, { x: 400 + nodes.length, y: 200 }); // the canvas has moved a little
    nodes.push({ id, position_x: x, position_y: y });
    return x;
  };
  // The second card starts at 402, is hidden by the one at 401 and moves 32 to 434. The third
  // moves twice, from 403 to 467.
  expect(['a', 'b', 'c'].map(add)).toEqual([401, 434, 467]);
  // Takes out "a". The next start, 403, is still covered by "b", and the search goes on past "c"
  // to 499.
  nodes.splice(1, 1);
  expect(add('d')).toBe(499);
});

test('nodes are numbered within their type by age, then by id', () => {
  const node = (id: string, type: string, created_at: string) => ({ id, type, created_at }) as CanvasNode;
  const numbers = numberNodes([node('c', 'x', '1'), node('b', 'x', '2'), node('a', 'x', '2'), node('d', 'y', '3')]);
  expect(Object.fromEntries(numbers)).toEqual({ c: 1, a: 2, b: 3, d: 1 });
});
