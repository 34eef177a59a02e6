import { defineStore } from 'pinia';
import { ref, shallowRef } from 'vue';
import { categoriesOf, type InspirationPage } from '#common/records/inspiration';

export const SQUARE_PAGE_SIZE = 40;

/** The page of the square that was loaded last. It stays for the next visit, and through a load that fails. */
export const useInspirationStore = defineStore('inspirations', () => {
  const loaded = shallowRef<InspirationPage & { page: number }>();
  const loading = ref(false);

  /** A page behind the last one, from which entries have gone, gives way to the first. */
  async function load(page: number): Promise<void> {
    if (loading.value) return;
    loading.value = true;
    try {
      const found = await api.imageGen.invoke('fetchOnlineInspirations', { page, pageSize: SQUARE_PAGE_SIZE });
      const categories = found.categories.length ? found.categories : categoriesOf(found.items);
      loaded.value = { ...found, categories, page };
    } catch (error) {
      console.error('Failed to fetch inspirations:', error);
    }
    loading.value = false;
    if (page > 1 && loaded.value?.page === page && !loaded.value.items.length) await load(1);
  }

  return { loaded, loading, load };
});
