/*
 * Checks that normalizing brings margins and radii into range, whatever the fields hold.
 */
import { expect, test } from 'vitest';
import { normalizeAllCornerSettings, paddingWithin, startSettings } from './cornerSettings';

test('margins leave something of the picture: the edited edge gives way, and otherwise top and right', () => {
  const padding = { top: 60, right: 60, bottom: 60, left: 60 };
  const normalized = normalizeAllCornerSettings({ ...startSettings(), padding }, 100);
  // Top comes first and gives way to 99 - 60 = 39. Bottom then finds only 39 opposite and keeps
  // its 60.
  expect(normalized.padding).toEqual({ top: 39, right: 39, bottom: 60, left: 60 });
  expect(paddingWithin({ ...padding, left: 500 }, 'left')).toBe(39);
});

test('whatever is typed becomes a whole radius within the range', () => {
  // The cast lets in an empty string, which the type forbids but a cleared number field can hold.
  const radius = { topLeft: 150, topRight: -3, bottomRight: 12.6, bottomLeft: '' as unknown as number };
  const normalized = normalizeAllCornerSettings({ ...startSettings(), radius }, 100);
  expect(normalized.radius).toEqual({ topLeft: 100, topRight: 0, bottomRight: 13, bottomLeft: 0 });
});
