/*
 * Checks the corners that the layout gives for a chain, and that a cycle and a lone node do not
 * end up on one spot.
 */
import { expect, test } from 'vitest';
import { openTestProject } from '../../testing';
import { computeLayout } from './computeLayout';

const measure = (id: string) => ({ width: id === 'b' ? 280 : 0, height: 0 });

// In LR, b starts at 40 + 240 + 120 = 400 and c at 400 + 280 + 120 = 800. In TB, the narrower
// cards are centred on b: 40 + (280 - 240) / 2 = 60.
test.each([
  { direction: 'LR', corners: '40,40 400,40 800,40' },
  { direction: 'TB', corners: '60,40 40,260 60,480' },
] as const)('a chain is laid out $direction with its measured sizes', ({ direction, corners }) => {
  const { open } = openTestProject({
    nodes: { a: ['aiText'], b: ['aiText'], c: ['aiText'] },
    edges: [
      ['b', 'c', 'input'],
      ['a', 'b', 'input'],
      ['a', 'b', 'input'],
    ],
  });
  const placed = computeLayout(open, direction, measure).map((node) => `${node.position_x},${node.position_y}`);
  expect(placed.join(' ')).toBe(corners);
});

test('nodes on a cycle and without edges come apart too', () => {
  const { open } = openTestProject({
    nodes: { a: ['aiText'], b: ['aiText'], alone: ['textInput'] },
    edges: [
      ['a', 'b', 'input'],
      ['b', 'a', 'input'],
    ],
  });
  expect(new Set(computeLayout(open, 'LR', measure).map((node) => `${node.position_x},${node.position_y}`)).size).toBe(
    3,
  );
});
