// Lists that come in pages.
import type { Call } from './call';

const MAX_PAGE_SIZE = 200;

interface Page<T> {
  rows: T[];
  total: number;
  page: number;
  perPage: number;
  lastPage: number;
}

/** The part of the rows that `page` and `per_page` of the query ask for. */
export function pageOf<T>(call: Call, rows: T[], standardSize: number): Page<T> {
  const page = call.count('page', 1);
  const perPage = Math.min(call.count('per_page', standardSize), MAX_PAGE_SIZE);
  return {
    rows: rows.slice((page - 1) * perPage, page * perPage),
    total: rows.length,
    page,
    perPage,
    lastPage: Math.max(1, Math.ceil(rows.length / perPage)),
  };
}

/** Whether one of the texts holds the keyword, in any letter case; an empty keyword fits all. */
export function matches(keyword: string | null, ...texts: (string | undefined)[]): boolean {
  const wanted = keyword?.trim().toLowerCase() ?? '';
  return texts.some((text) => text?.toLowerCase().includes(wanted));
}
