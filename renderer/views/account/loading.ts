// Asking the cloud for what a page shows.

import { computed, reactive, ref, shallowRef } from 'vue';
import { messageOf } from '#common/errors';
import { translateError } from '#shell/errorMessages';
import { useNewest } from '#shell/stores/newest';

export const LOADING = '加载中...';
export const FAILED = '加载失败';

const PER_PAGE = 20;

/** Loads of one thing, of which the newest counts */
export function useLoad() {
  const newest = useNewest();
  /** Why the last load failed; empty while the next one runs */
  const error = ref('');

  /** Answers whether `take` was given the answer. */
  function run<Answer>(asked: Promise<Answer>, take: (answer: Answer) => void, onFailure?: () => void) {
    error.value = '';
    return newest.run(asked, take, (failure) => {
      error.value = translateError(messageOf(failure, FAILED));
      onFailure?.();
    });
  }

  return reactive({ loading: newest.loading, error, run });
}

export type PageQuery = Record<string, string | number | undefined>;

interface PagedListOptions<Row, Filter extends string> {
  /** In the order in which they are sent; an empty one is left out. */
  filters: Filter[];
  /** The cloud tells where the list ends either by its last page or by the number of its rows. */
  ask(query: PageQuery): Promise<{ data?: Row[]; last_page?: number; total?: number }>;
  emptyText: string;
  /** A first page that does not come takes the rows away. */
  emptiesOnFailure?: boolean;
}

/** A list that is filtered, and grows page by page. */
export function usePagedList<Row extends { id: number }, Filter extends string>(
  options: PagedListOptions<Row, Filter>,
) {
  const load = useLoad();
  const filters = ref(Object.fromEntries(options.filters.map((name) => [name, ''])) as Record<Filter, string>);
  const rows = shallowRef<Row[]>([]);
  const hasMore = ref(false);
  /** What the rows answer. Further pages go on with it, whatever has been typed or chosen since. */
  let held = { chosen: {} as PageQuery, page: 0, received: 0 };

  function loadPage(after: typeof held, onFailure?: () => void) {
    const page = after.page + 1;
    const asked = options.ask({ page, per_page: PER_PAGE, ...after.chosen });
    return load.run(
      asked,
      ({ data, last_page, total }) => {
        const kept = after.page ? rows.value : [];
        const known = new Set(kept.map(({ id }) => id)); // new rows at the top push older ones onto the next page
        rows.value = [...kept, ...(data ?? []).filter(({ id }) => !known.has(id))];
        held = { chosen: after.chosen, page, received: after.received + (data?.length ?? 0) };
        hasMore.value = page < Number(last_page) || held.received < Number(total);
      },
      onFailure,
    );
  }

  function reload() {
    const chosen = Object.fromEntries(options.filters.map((name) => [name, filters.value[name] || undefined]));
    return loadPage({ chosen, page: 0, received: 0 }, () => {
      if (!options.emptiesOnFailure) return;
      rows.value = [];
      hasMore.value = false;
    });
  }

  async function loadMore() {
    if (hasMore.value && !load.loading) await loadPage(held);
  }

  /** What stands in place of the rows while there are none */
  const placeholder = computed(() => {
    if (load.loading) return LOADING;
    return load.error ? FAILED : options.emptyText;
  });

  return { filters, rows, hasMore, loading: computed(() => load.loading), placeholder, reload, loadMore };
}
