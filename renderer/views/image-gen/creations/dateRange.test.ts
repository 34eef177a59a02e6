/*
 * Checks the bounds that getDateRange gives for periods and for chosen days, with zone and current
 * time fixed.
 */
import { expect, test, vi } from 'vitest';
import { getDateRange } from './dateRange';

// Days are local, so the results depend on the zone. Shanghai is eight hours ahead: 1 May begins
// there at 16:00 UTC on 30 April.
vi.stubEnv('TZ', 'Asia/Shanghai');

test.each([
  { why: 'a week', period: 'week', firstDay: '', lastDay: '', range: ['2026-03-24T04:00:00.000Z'] },
  {
    why: 'a month that lacks the day',
    period: 'month',
    firstDay: '',
    lastDay: '',
    range: ['2026-03-03T04:00:00.000Z'],
  },
  { why: 'a last day alone', period: 'all', firstDay: '', lastDay: '2026-01-01', range: [] },
  {
    why: 'a first day alone',
    period: 'week',
    firstDay: '2024-05-01',
    lastDay: '',
    range: ['2024-04-30T16:00:00.000Z', undefined],
  },
  {
    why: 'one local day',
    period: 'week',
    firstDay: '2024-05-01',
    lastDay: '2024-05-01',
    range: ['2024-04-30T16:00:00.000Z', '2024-05-01T15:59:59.999Z'],
  },
] as const)('the bounds of $why', ({ range, ...filter }) => {
  // It is noon on 31 March in Shanghai. A month back would be 31 February, which Date carries over
  // to 3 March.
  expect(getDateRange(filter, new Date('2026-03-31T04:00:00Z'))).toEqual(range);
});
