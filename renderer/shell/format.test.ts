/*
 * Pins the unit steps of formatSize and the output of formatTime and formatDay.
 */
import { expect, test } from 'vitest';
import { formatDay, formatSize, formatTime } from './format';

test.each([
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [1024 * 1024, '1.0 MB'],
])('%i bytes read %s', (bytes, text) => expect(formatSize(bytes)).toBe(text));

test('a time is shown by the clock of this machine', () => {
  // The date is built from local parts, so the expected text holds in whatever time zone the test
  // runs.
  expect(formatTime(new Date(2026, 2, 9, 8, 5).toISOString())).toBe('2026-03-09 08:05');
  expect(formatTime('')).toBe('');
  expect(formatDay(new Date(2026, 2, 9, 23, 59).toISOString())).toBe('2026-03-09');
  expect([formatTime('not yet'), formatDay('not yet')]).toEqual(['not yet', 'not yet']);
});
