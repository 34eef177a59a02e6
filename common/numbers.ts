/** The nearest number within the bounds. Where they cross, the lower one holds. */
export const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));

/** A whole number within the bounds, of whatever stands in a field */
export function clampNumber(value: unknown, least: number, most: number, fallback = least): number {
  const number = Number(value);
  return Number.isFinite(number) ? clamp(Math.round(number), least, most) : fallback;
}

/** By the numbers between the dots; a part that is missing or no number counts as 0. */
export function compareVersions(a: string, b: string): number {
  const [left = [], right = []] = [a, b].map((version) => version.split('.').map((part) => Number(part) || 0));
  for (let index = 0; index < Math.max(left.length, right.length); index++) {
    const difference = (left[index] ?? 0) - (right[index] ?? 0);
    if (difference) return difference;
  }
  return 0;
}

/** An empty list still has its first page. */
export const pageCount = (total: number, pageSize: number) => Math.max(1, Math.ceil(total / pageSize));
