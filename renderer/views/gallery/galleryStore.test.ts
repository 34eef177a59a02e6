/*
 * Runs the gallery store against a stubbed `api` whose one mock serves every operation. Answers
 * are queued before the call that uses them and are taken strictly in the order in which the store
 * asks, so each queue also states which requests are expected. A new mock, Pinia and store before
 * each test keep leftover answers and state apart.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { useGalleryStore } from './galleryStore';

const page = (total: number, ...ids: string[]) => ({ total, items: ids.map((id) => ({ id })) });

let invoke: ReturnType<typeof vi.fn>;
let store: ReturnType<typeof useGalleryStore>;
beforeEach(() => {
  invoke = vi.fn();
  vi.stubGlobal('api', { gallery: { invoke } });
  setActivePinia(createPinia());
  store = useGalleryStore();
});
const answer = (value: unknown) => invoke.mockResolvedValueOnce(value);
const shown = () => store.items.map(({ id }) => id);

test('of overlapping requests the newest one answers, and a page that is gone leads to the last one', async () => {
  let answerSlow: (value: object) => void = () => {};
  // The first request stays open until `answerSlow` is called, so it can be answered after the
  // newer one.
  invoke.mockReturnValueOnce(new Promise((resolve) => (answerSlow = resolve)));
  const slow = store.setCategory('slow');
  answer(page(1, 'new'));
  await store.setCategory('new');
  answerSlow(page(1, 'old'));
  await slow;
  expect(shown()).toEqual(['new']);

  // Page 3 comes back empty with a total of 31; at 30 a page the last one is 2, which is asked for
  // next.
  answer(page(31));
  answer(page(31, 'last'));
  await store.setPage(3);
  expect(invoke.mock.lastCall).toEqual(['listItemsPaged', 'new', '', 2, 30]);
  expect([store.page, shown(), store.loading]).toEqual([2, ['last'], false]);
});

test('the list follows what is filed where it shows, and is fetched once for many files', async () => {
  answer(page(0));
  await store.setCategory('cats');
  invoke.mockClear();
  answer({ id: 'a' });
  await store.addFile('dogs', '/a.png');
  answer(null);
  await store.addFile('cats', '/a.png');
  // One call for each file: the first went to a category that is not open, the second was held
  // already, so neither fetched the list.
  expect(invoke).toHaveBeenCalledTimes(2);

  for (const item of [{ id: 'a' }, null, { id: 'c' }]) answer(item);
  answer(page(2, 'c', 'a'));
  expect(await store.addFiles('cats', ['/a.png', '/b.png', '/c.png'])).toBe(2);
  // Two calls from before, three files and a single fetch make six.
  expect(invoke).toHaveBeenCalledTimes(6);

  answer({ id: 'd' });
  invoke.mockRejectedValueOnce(new Error('gone'));
  // Answers the fetch after the failure: "/f.png" is not asked for any more, and "d" still shows.
  answer(page(3, 'd', 'c', 'a'));
  await expect(store.addFiles('cats', ['/d.png', '/e.png', '/f.png'])).rejects.toThrow('gone');
  expect(shown()).toEqual(['d', 'c', 'a']);
});

test('a deleted category takes its pictures off the list, wherever they show', async () => {
  answer([{ id: 'cats' }, { id: 'dogs' }, { id: 'birds' }]);
  await store.fetchCategories();
  answer(page(1, 'cat'));
  await store.setCategory('cats');
  answer(true);
  // Only the deletion is answered here, since the open category keeps its list.
  await store.deleteCategory('birds');
  expect(shown()).toEqual(['cat']);
  answer(true);
  answer(page(1, 'dog'));
  await store.deleteCategory('cats');
  expect([store.activeCategoryId, store.page, shown()]).toEqual([null, 1, ['dog']]);
  answer(true);
  answer(page(0));
  await store.deleteCategory('dogs');
  expect([store.categories, shown()]).toEqual([[], []]);
});
