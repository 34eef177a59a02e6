// What the page of one category shows, and what can be done on it.

import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue';
import { pageCount } from '#common/numbers';
import { fileNameOf } from '#common/paths';
import { type KbSyncResult, SUPPORTED_EXTENSIONS } from '#common/records/knowledge';
import { choosePaths } from '#shell/files';
import { logFailure, showFailure } from './failures';
import { useKnowledgeStore } from './knowledgeStore';

export const PAGE_SIZE = 25;

const FILE_FILTERS = [
  { name: 'Documents', extensions: SUPPORTED_EXTENSIONS },
  { name: 'All Files', extensions: ['*'] },
];

/**
 * Must be called inside an effect scope, such as a component's setup, as it registers a disposal
 * hook and a watcher. It starts loading at once.
 */
export function useCategoryPage(categoryId: string) {
  const knowledge = useKnowledgeStore();
  const category = computed(() => knowledge.categories.find(({ id }) => id === categoryId));
  const currentPage = ref(1);
  /** Until then the store holds the page of whichever category was open before. */
  const isLoaded = ref(false);
  const syncing = ref(false);
  const syncResult = shallowRef<KbSyncResult>();

  let isLeft = false;
  onScopeDispose(() => {
    isLeft = true;
  });

  async function loadPage(): Promise<void> {
    if (isLeft) return; // a long sync ends while another category is shown
    const { total } = await knowledge.fetchKnowledgeBasesPaged(categoryId, currentPage.value, PAGE_SIZE);
    // Removing documents can leave the current page beyond the end: if page 2 held the 26th
    // document alone, 25 remain and the page becomes 1. That change sets off the watcher below,
    // which fetches the right page.
    currentPage.value = Math.min(currentPage.value, pageCount(total, PAGE_SIZE));
    isLoaded.value = true;
  }

  async function sync() {
    syncing.value = true;
    try {
      syncResult.value = await knowledge.syncCategory(categoryId);
      // The documents are read again first, then the categories. A failure in any of the three
      // steps ends up in the same message.
      await loadPage();
      await knowledge.fetchCategories();
    } catch (error) {
      showFailure('同步失败')(error);
    }
    // Reached after a failure too, because the catch block does not throw again.
    syncing.value = false;
  }

  async function bindFolder() {
    const filePaths = await choosePaths({ title: '选择文件夹', properties: ['openDirectory'] });
    if (!filePaths[0]) return;
    await knowledge.bindFolder(categoryId, filePaths[0]);
    await knowledge.fetchCategories();
    // `sync` reports its own failures, so one in here does not show up as a failed binding.
    await sync();
  }

  async function unbindFolder(folder: string) {
    await knowledge.unbindFolder(categoryId, folder);
    await knowledge.fetchCategories();
    await loadPage();
  }

  async function addDocuments() {
    const filePaths = await choosePaths({
      title: '选择文档',
      filters: FILE_FILTERS,
      properties: ['openFile', 'multiSelections'],
    });
    try {
      for (const file_path of filePaths) {
        const name = fileNameOf(file_path);
        // Takes what follows the last dot: `a.tar.gz` gives `gz`, and a name without a dot gives
        // an empty type.
        const file_type = /\.([^.]*)$/.exec(name)?.[1] ?? '';
        await knowledge.createKnowledgeBase({ category_id: categoryId, name, file_path, file_type });
      }
    } finally {
      if (filePaths.length) await loadPage(); // those before a failure have come in
    }
  }

  // The page waits for the categories; if those fail to load, this chain never reaches `loadPage`
  // and leaves `isLoaded` false.
  knowledge.fetchCategories().then(loadPage).catch(logFailure);
  watch(currentPage, () => loadPage().catch(logFailure));

  return {
    category,
    currentPage,
    isLoaded,
    syncing,
    syncResult,
    sync,
    bindFolder: () => bindFolder().catch(showFailure('绑定失败')),
    unbindFolder: (folder: string) => unbindFolder(folder).catch(logFailure),
    addDocuments: () => addDocuments().catch(showFailure('添加文档失败')),
    // Nothing is caught here: a failed removal or reload reaches the caller.
    removeDocument: (id: string) => knowledge.deleteKnowledgeBase(id).then(loadPage),
  };
}
