export type Period = 'week' | 'month' | 'year' | 'all';

export interface TimeFilter {
  period: Period;
  /** Days as "2026-05-01", or empty. With a first day the period counts for nothing, without one the last day. */
  firstDay: string;
  lastDay: string;
}

/** Nothing for an empty field, and for a year of five digits, which a date field lets the user type. */
function localTime(day: string, time: string) {
  const date = new Date(`${day}T${time}`);
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString();
}

/** Both bounds, inclusive and in UTC as records hold their times. Days are the user's own. */
export function getDateRange(
  { period, firstDay, lastDay }: TimeFilter,
  now = new Date(),
): [start?: string, end?: string] {
  if (firstDay) return [localTime(firstDay, '00:00:00.000'), localTime(lastDay, '23:59:59.999')];
  if (period === 'all') return [];
  const start = new Date(now);
  if (period === 'week') start.setDate(start.getDate() - 7);
  if (period === 'month') start.setMonth(start.getMonth() - 1);
  if (period === 'year') start.setFullYear(start.getFullYear() - 1);
  return [start.toISOString()];
}
