/*
 * Holds one page of the cloud's inspirations, its filters and the selected item as one reactive
 * object. Choosing a category or turning the page clears the selection and calls load, which sends
 * the filters as they are at that moment. List and page number change together once the answer is
 * in. Typing into search loads nothing by itself; load has to be called for it.
 */
import { computed, reactive, ref, shallowRef } from 'vue';
import type { InspirationPage } from '#common/records/inspiration';
import { useNewest } from '#shell/stores/newest';

const PAGE_SIZE = 24;

/** The cloud's inspirations, searched and filtered by the cloud. A load that fails leaves the list as it was. */
export function useInspirationList(onFailure: (error: unknown) => void) {
  const found = shallowRef<InspirationPage>({ items: [], total: 0, categories: [] });
  const page = ref(1);
  const category = ref<string | null>(null);
  const search = ref('');
  const { loading, run } = useNewest();
  const selectedId = ref('');

  async function load(target: number) {
    const filter = { category: category.value ?? undefined, search: search.value.trim() || undefined };
    await run(
      api.imageGen.invoke('fetchOnlineInspirations', { page: target, pageSize: PAGE_SIZE, ...filter }),
      (answer) => {
        found.value = answer;
        page.value = target;
        // selected is computed from the list, so it is read after found was replaced. An item that
        // is still on the page stays selected.
        if (!selected.value) selectedId.value = '';
      },
      onFailure,
    );
  }

  function choose(name: string | null) {
    category.value = name;
    selectedId.value = '';
    // Back to the first page, since the old number may lie beyond the end of the new result.
    void load(1);
  }

  function turnTo(target: number) {
    // page changes only with the answer, so a target counted from it in the meantime would be the
    // same page again.
    if (loading.value) return;
    selectedId.value = '';
    void load(target);
  }

  const pages = computed(() => Math.ceil(found.value.total / PAGE_SIZE));
  const selected = computed(() => found.value.items.find(({ id }) => id === selectedId.value));

  return reactive({ found, page, pages, category, search, loading, selectedId, selected, load, choose, turnTo });
}

export type InspirationList = ReturnType<typeof useInspirationList>;
