/*
 * Checks what the menu on a handle offers and where things land: the node types and existing nodes
 * that an output can reach, the slot for a new node, and the menu's corner within the window.
 */
import { expect, test } from 'vitest';
import type { CanvasNode } from '#common/records/canvas';
import { openTestProject } from '../../testing';
import { findFreeSlot, listCandidates, listExisting, placeMenu } from './choices';

test('a reference is offered to all that take pictures but a result, and to the free frame of a video', () => {
  const { open } = openTestProject({
    nodes: {
      photo: ['refImage'],
      result: ['imageResult'],
      frames: ['videoFrames'],
      redraw: ['img2img'],
      film: ['aiVideo', { mode: 'first_last_frame' }],
    },
    edges: [
      ['photo', 'redraw', 'image-input'],
      ['redraw', 'film', 'first-frame-input'],
    ],
  });
  const output = { node: open.getNode('photo') as CanvasNode, handle: 'output', dataType: 'image' } as const;
  expect(
    listCandidates(output)
      .map(({ type }) => type)
      .join(' '),
  ).toBe('quickOrchestrator text2img img2img reverse imageRecognition matting aiVideo');
  // `redraw` is already joined and carries its edge's id; the first frame of `film` is taken, so
  // the last is offered. The list's length is compared too, so `result` and `frames` must be
  // absent.
  expect(listExisting(open, output)).toMatchObject([
    { nodeId: 'redraw', edgeId: open.edges[0]?.id },
    { nodeId: 'film', edgeId: undefined, targetHandle: 'last-frame-input' },
  ]);
});

test.each([
  { taken: 0, y: 100 },
  { taken: 2, y: 340 },
  { taken: 30, y: 2500 },
])('with $taken places taken, a new node goes to $y', ({ taken, y }) => {
  // Each node lies 49 px off a slot in both directions and still takes it. Two block 100 and 220,
  // which leaves 340; with 30 the search ends 20 steps down, at 2500.
  const nodes = Array.from({ length: taken }, (_, row) => ({ id: '', position_x: 469, position_y: 51 + row * 120 }));
  const source = { position_x: 100, position_y: 100, width: 0 } as CanvasNode;
  expect(findFreeSlot(nodes, source)).toEqual({ position_x: 420, position_y: y });
});

test.each([
  { click: { x: 100, y: 100 }, corner: { x: 112, y: 88 } },
  { click: { x: 940, y: 590 }, corner: { x: 688, y: 192 } },
  { click: { x: 100, y: 0 }, corner: { x: 112, y: 8 } },
])('the menu stays in the window after a click at $click', ({ click, corner }) => {
  // At 940 the menu would pass the right edge, so it opens to the left: 940 - 12 - 240 = 688. Its
  // top keeps 8 px from the window's edges: 600 - 400 - 8 = 192.
  expect(placeMenu(click, { width: 240, height: 400 }, { width: 960, height: 600 })).toEqual(corner);
});
