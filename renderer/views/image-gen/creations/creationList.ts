import { reactive, shallowReactive } from 'vue';
import type { ListedGeneration } from '#common/records/imageGeneration';
import { useNewest } from '#shell/stores/newest';
import { listGenerations, nearestPage } from '../generations';
import { getDateRange, type TimeFilter } from './dateRange';

/** One page of the finished pictures that the filter finds */
export function useCreationList() {
  const filter = reactive<TimeFilter & { search: string }>({ period: 'week', firstDay: '', lastDay: '', search: '' });
  const list = shallowReactive({ items: [] as ListedGeneration[], total: 0, page: 1, isLoaded: false });
  const { run } = useNewest();

  async function showPage(page: number) {
    await run(
      listGenerations(page, filter.search || undefined, ...getDateRange(filter)),
      (found) => Object.assign(list, found, { page, isLoaded: true }),
      (error) => console.error('Failed to fetch creations:', error),
    );
  }

  /** After records were deleted, on this page or on others. An emptied page gives way to the nearest one. */
  function forget(ids: string[]) {
    const kept = list.items.filter(({ id }) => !ids.includes(id));
    const isAllShown = list.items.length - kept.length === ids.length;
    list.items = kept;
    list.total = Math.max(0, list.total - ids.length);
    // What was selected elsewhere may not even match the filter: only the store knows what is left.
    if (!isAllShown || (kept.length === 0 && list.total > 0)) void showPage(nearestPage(list.page, list.total));
  }

  return { filter, list, showPage, forget };
}
