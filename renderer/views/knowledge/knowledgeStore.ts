/*
 * Keeps the renderer's copy of categories and documents in step with the back end behind
 * `api.knowledge`. Categories go through a shared record list, while documents are held twice: as
 * a plain list and as one page with its total. Creating and deleting a document change the plain
 * list alone, so whoever shows a page must fetch it again afterwards. Binding, unbinding and
 * syncing pass the call on and leave this state as it was.
 */
import { defineStore } from 'pinia';
import { ref, shallowRef } from 'vue';
import type { KbCategoryInput, KnowledgeBase, KnowledgeBaseInput } from '#common/records/knowledge';
import { useNewest } from '#shell/stores/newest';
import { useRecordList } from '#shell/stores/recordList';

export const useKnowledgeStore = defineStore('knowledge', () => {
  const categories = useRecordList({
    list: () => api.knowledge.invoke('listCategories'),
    // The spread hands over a plain shallow copy rather than the caller's object, which may be a
    // reactive proxy.
    create: (data: KbCategoryInput) => api.knowledge.invoke('createCategory', { ...data }),
    update: (id, data: KbCategoryInput) => api.knowledge.invoke('updateCategory', id, { ...data }),
    delete: (id) => api.knowledge.invoke('deleteCategory', id),
  });
  const knowledgeBases = shallowRef<KnowledgeBase[]>([]);
  const pagedItems = shallowRef<KnowledgeBase[]>([]);
  const pagedTotal = ref(0);
  const paging = useNewest();

  /** Those of one category, or of all. */
  async function fetchKnowledgeBases(categoryId?: string) {
    knowledgeBases.value = await api.knowledge.invoke('list', categoryId);
  }

  async function createKnowledgeBase(data: KnowledgeBaseInput) {
    const document = await api.knowledge.invoke('create', { ...data });
    // A new array is needed, as a `shallowRef` does not notice a change inside the old one.
    knowledgeBases.value = [document, ...knowledgeBases.value];
    return document;
  }

  async function deleteKnowledgeBase(id: string) {
    await api.knowledge.invoke('delete', id);
    knowledgeBases.value = knowledgeBases.value.filter((document) => document.id !== id);
  }

  async function fetchKnowledgeBasesPaged(categoryId: string, page: number, pageSize: number) {
    const asked = api.knowledge.invoke('listPaged', categoryId, page, pageSize);
    // The page and its total change together, in one callback. The caller gets the answer to its
    // own request in any case, which is where `loadPage` reads its total.
    await paging.run(asked, (found) => {
      pagedItems.value = found.items;
      pagedTotal.value = found.total;
    });
    return asked;
  }

  return {
    categories: categories.records,
    loading: categories.loading,
    fetchCategories: categories.load,
    createCategory: categories.create,
    updateCategory: categories.update,
    deleteCategory: categories.remove,
    knowledgeBases,
    fetchKnowledgeBases,
    createKnowledgeBase,
    deleteKnowledgeBase,
    pagedItems,
    pagedTotal,
    fetchKnowledgeBasesPaged,
    bindFolder: (categoryId: string, folder: string) => api.knowledge.invoke('bindFolder', categoryId, folder),
    unbindFolder: (categoryId: string, folder: string) => api.knowledge.invoke('unbindFolder', categoryId, folder),
    syncCategory: (categoryId: string) => api.knowledge.invoke('sync', categoryId),
  };
});
