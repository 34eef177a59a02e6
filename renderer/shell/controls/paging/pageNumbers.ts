const ALL_SHOWN_UP_TO = 7;

/** The pages to offer: the first, the last and the neighbours of the current one. Null stands for those left out. */
export function pageNumbers(current: number, last: number): (number | null)[] {
  if (last <= ALL_SHOWN_UP_TO) return Array.from({ length: last }, (_, index) => index + 1);
  const near = [current - 1, current, current + 1].filter((page) => page > 1 && page < last);
  return [1, ...(current > 3 ? [null] : []), ...near, ...(current < last - 2 ? [null] : []), last];
}
