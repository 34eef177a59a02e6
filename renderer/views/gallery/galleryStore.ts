/*
 * Holds what the gallery page shows: the categories, one page of items, and the category, search
 * text and page number that select it. Setters change that selection first and then fetch, because
 * the request reads it at the moment of the call. Overlapping fetches go through `run`, which lets
 * the newest one fill the list. Operations that file, remove or sync pictures wait for the back
 * end and then fetch again where the open list may have changed.
 */
import { defineStore } from 'pinia';
import { ref, shallowRef } from 'vue';
import { pageCount } from '#common/numbers';
import type { GalleryCategory, GalleryCategoryInput, GalleryItem } from '#common/records/gallery';
import { useNewest } from '#shell/stores/newest';
import { recordChanges } from '#shell/stores/recordList';

/** The gallery as its page shows it. Every page that files pictures does it here, so that the list follows. */
export const useGalleryStore = defineStore('gallery', () => {
  // Shallow: views follow when the whole array is replaced, not when something inside it is
  // altered.
  const categories = shallowRef<GalleryCategory[]>([]);
  /** The page of items that is shown */
  const items = shallowRef<GalleryItem[]>([]);
  /** Of all pages */
  const total = ref(0);
  const { loading, run } = useNewest();
  /** Null for all categories */
  const activeCategoryId = ref<string | null>(null);
  const search = ref('');
  const page = ref(1);
  // Nothing in this store watches it, so a new size shows with the next fetch.
  const pageSize = ref(30);

  async function fetchCategories() {
    categories.value = await api.gallery.invoke('listCategories');
  }

  const listPage = () =>
    api.gallery.invoke('listItemsPaged', activeCategoryId.value, search.value, page.value, pageSize.value);

  // An empty page with a total above zero lies beyond the end. With 31 items at 30 a page, page 3
  // becomes page 2 and is asked for once more. That second answer goes straight to `show`, so this
  // cannot loop.
  async function fetchItems() {
    let again: Promise<unknown> | undefined;
    await run(listPage(), (found) => {
      if (found.items.length > 0 || found.total === 0) return show(found);
      page.value = pageCount(found.total, pageSize.value); // the page that was shown is gone
      again = run(listPage(), show);
    });
    // Set inside the callback above; waiting for it lets callers continue only when the
    // replacement page has been dealt with too.
    await again;
  }

  function show(found: { items: GalleryItem[]; total: number }) {
    items.value = found.items;
    total.value = found.total;
  }

  async function setPage(target: number) {
    page.value = target;
    await fetchItems();
  }

  // Returns to page 1, since the old page number counted through another list.
  async function setCategory(id: string | null) {
    activeCategoryId.value = id;
    await setPage(1);
  }

  async function setSearch(text: string) {
    search.value = text;
    await setPage(1);
  }

  // With no category chosen all are listed, so a change in any of them counts.
  const isShown = (categoryId: string) => !activeCategoryId.value || activeCategoryId.value === categoryId;

  const categoryChanges = recordChanges(
    categories,
    {
      // The copy hands over a plain object even when a form passes a reactive one.
      create: (data: GalleryCategoryInput) => api.gallery.invoke('createCategory', { ...data }),
      update: (id, data: Partial<GalleryCategoryInput>) => api.gallery.invoke('updateCategory', id, { ...data }),
      delete: (id) => api.gallery.invoke('deleteCategory', id),
    },
    { atEnd: true },
  );

  // The deletion has to finish before the fetch, or the list could still hold its pictures.
  // Deleting the open category falls back to all of them from page 1; under "all" the current page
  // is fetched again; otherwise the list stays.
  async function deleteCategory(id: string) {
    await categoryChanges.remove(id);
    if (activeCategoryId.value === id) await setCategory(null);
    else if (isShown(id)) await fetchItems();
  }

  const getCategoryItemCount = (categoryId: string) => api.gallery.invoke('getCategoryItemCount', categoryId);
  const getItem = (id: string) => api.gallery.invoke('getItem', id);

  /** Null when the category holds the file already. */
  async function addFile(categoryId: string, filePath: string) {
    const item = await api.gallery.invoke('addFile', categoryId, filePath);
    if (item && isShown(categoryId)) await fetchItems();
    return item;
  }

  /** Answers how many the category did not hold yet. */
  async function addFiles(categoryId: string, filePaths: string[]) {
    let added = 0;
    try {
      // One after another, so a failure leaves the remaining files unasked.
      for (const path of filePaths) if (await api.gallery.invoke('addFile', categoryId, path)) added++;
    } finally {
      // Runs after a failure as well: files added before it show, and the error still reaches the
      // caller.
      if (added && isShown(categoryId)) await fetchItems();
    }
    return added;
  }

  /** Files a picture that a page has made. Null when it is none that can be stored. */
  async function addFromDataUri(categoryId: string, dataUri: string, displayName?: string) {
    const item = await api.gallery.invoke('addFromDataUri', categoryId, dataUri, displayName);
    if (item && isShown(categoryId)) await fetchItems();
    return item;
  }

  async function addFolder(categoryId: string, folderPath: string, recursive: boolean) {
    const answer = await api.gallery.invoke('addFolder', categoryId, folderPath, recursive);
    // Fetches whatever the answer says, unlike the single file above.
    if (isShown(categoryId)) await fetchItems();
    return answer;
  }

  async function removeItems(ids: string[]) {
    const removed = await api.gallery.invoke('removeItems', [...ids]);
    // Removing everything on the last page leaves it empty, and the fetch then steps back to the
    // new last page.
    await fetchItems();
    return removed;
  }

  /** Removes the items whose files are gone, from one category or from all. */
  async function sync(categoryId: string | null) {
    const answer = await api.gallery.invoke('sync', categoryId ?? undefined);
    await fetchItems();
    return answer;
  }

  return {
    categories,
    items,
    total,
    loading,
    activeCategoryId,
    search,
    page,
    pageSize,
    fetchCategories,
    createCategory: categoryChanges.create,
    updateCategory: categoryChanges.update,
    deleteCategory,
    getCategoryItemCount,
    fetchItems,
    getItem,
    addFile,
    addFiles,
    addFromDataUri,
    addFolder,
    removeItems,
    sync,
    setPage,
    setCategory,
    setSearch,
  };
});
