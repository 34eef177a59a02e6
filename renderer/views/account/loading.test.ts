/*
 * Tests the paged list with requests that each test settles by hand. `openList` records every
 * query along with the functions that end it, which lets answers arrive late, out of order or as
 * failures. The tests cover paging with fixed filters, overlapping loads and a first page that
 * fails.
 */
import { expect, test } from 'vitest';
import { type PageQuery, usePagedList } from './loading';

type Answer = { data?: { id: number }[]; last_page?: number; total?: number };

function openList(emptiesOnFailure = false) {
  const asked: { query: PageQuery; resolve(answer: Answer): void; reject(error: Error): void }[] = [];
  const list = usePagedList({
    filters: ['keyword', 'status'],
    ask: (query) => new Promise<Answer>((resolve, reject) => asked.push({ query, resolve, reject })),
    emptyText: '暂无订单',
    emptiesOnFailure,
  });
  /** Starts a load and ends it at once. */
  async function load(start: () => Promise<unknown>, answer?: Answer) {
    // Relies on the list calling `ask` before it returns its promise: the newest entry then
    // belongs to this load. Without an answer the request is rejected.
    const loaded = start();
    if (answer) asked.at(-1)?.resolve(answer);
    else asked.at(-1)?.reject(new Error('服务繁忙'));
    await loaded;
  }
  return { list, asked, load, ids: () => list.rows.value.map(({ id }) => id) };
}

const rows = (...ids: number[]) => ids.map((id) => ({ id }));

test('further pages go on with the filters of the first, ask again for one that failed, and repeat no row', async () => {
  const { list, asked, load, ids } = openList();
  list.filters.value.status = 'paid';
  await load(list.reload, { data: rows(3, 2), total: 3 });
  list.filters.value.keyword = 'only typed';
  await load(list.loadMore);
  // The failed load did not advance the page, so page 2 is asked for again. Row 2 is already there
  // and is dropped, yet it counts as received: 2 + 2 reaches the total of 4, and nothing more is
  // left although three rows are shown.
  await load(list.loadMore, { data: rows(2, 1), total: 4 });
  expect(asked.map(({ query }) => query)).toEqual([1, 2, 2].map((page) => ({ page, per_page: 20, status: 'paid' })));
  expect([ids(), list.hasMore.value]).toEqual([[3, 2, 1], false]);
});

test('of overlapping loads the newest one has the rows and the loading mark', async () => {
  const { list, asked, ids } = openList();
  const [first, second, third] = [list.reload(), list.reload(), list.reload()];
  // The oldest load fails while newer ones run, so its error must not replace the loading text.
  asked[0]?.reject(new Error('too late to matter'));
  await first;
  expect(list.placeholder.value).toBe('加载中...');
  asked[2]?.resolve({ data: rows(3) });
  await third;
  // Had this late answer been taken, its total of 9 would have set `hasMore`.
  asked[1]?.resolve({ data: rows(2), total: 9 });
  await second;
  expect([ids(), list.hasMore.value, list.loading.value]).toEqual([[3], false, false]);
});

test.each([
  { emptiesOnFailure: false, left: [1], hasMore: true },
  { emptiesOnFailure: true, left: [], hasMore: false },
])(
  'a first page that fails leaves $left, and is not taken for an empty list',
  async ({ emptiesOnFailure, ...after }) => {
    const { list, load, ids } = openList(emptiesOnFailure);
    // Page 1 of 2 leaves `hasMore` true, which the failing reload then keeps or clears depending
    // on the option.
    await load(list.reload, { data: rows(1), last_page: 2 });
    await load(list.reload);
    expect([ids(), list.hasMore.value, list.placeholder.value]).toEqual([after.left, after.hasMore, '加载失败']);
    // An answer without data is a success with no rows, so the text for an empty list replaces
    // that of the failure.
    await load(list.reload, {});
    expect(list.placeholder.value).toBe('暂无订单');
  },
);
