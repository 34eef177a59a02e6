import { defineStore } from 'pinia';
import { computed, reactive, ref, shallowRef, watch } from 'vue';
import type { CloudActionResult, CloudTemplateCategory } from '#common/cloud/templates';
import { messageOf } from '#common/errors';
import type {
  CloudCreativeTemplate,
  CreativeTemplateCategory,
  TemplateCategoryInput,
  TemplateInput,
} from '#common/records/creativeTemplate';
import { translateError } from '#shell/errorMessages';
import { useNewest } from '#shell/stores/newest';
import { recordChanges, useRecordList, withUpdated } from '#shell/stores/recordList';

/** What crosses the bridge must not be the live state of a form. */
const plain = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value));

/** The user's own templates under the current filter. Changes are patched in, whether they match it or not. */
function useLocalTemplates() {
  const categories = shallowRef<CreativeTemplateCategory[]>([]);
  const categoryChanges = recordChanges(
    categories,
    {
      create: (data: TemplateCategoryInput) => api.creativeTemplate.invoke('createCategory', plain(data)),
      update: (id, data: TemplateCategoryInput) => api.creativeTemplate.invoke('updateCategory', id, plain(data)),
      delete: (id) => api.creativeTemplate.invoke('deleteCategory', id),
    },
    { atEnd: true },
  );
  const activeCategoryId = ref<string | null>(null);
  const search = ref('');
  const list = useRecordList({
    list: () =>
      api.creativeTemplate.invoke('list', {
        categoryId: activeCategoryId.value ?? undefined,
        search: search.value || undefined,
      }),
    create: (data: TemplateInput) => api.creativeTemplate.invoke('create', plain(data)),
    update: (id, data: Partial<TemplateInput>) => api.creativeTemplate.invoke('update', id, plain(data)),
    delete: (id) => api.creativeTemplate.invoke('delete', id),
  });
  const templates = list.records;

  /** The list is not that of the current filter. One that is merely loaded again stays in view, with its place. */
  const isOutdated = ref(true);
  watch([activeCategoryId, search], () => (isOutdated.value = true), { flush: 'sync' });
  watch(list.loading, (isLoading) => (isOutdated.value &&= isLoading), { flush: 'sync' });

  return {
    categories,
    activeCategoryId,
    search,
    templates,
    localLoading: computed(() => list.loading.value && isOutdated.value),
    fetchTemplates: list.load,
    createTemplate: list.create,
    updateTemplate: list.update,
    deleteTemplate: list.remove,
    setActiveCategory(id: string | null) {
      activeCategoryId.value = id;
      return list.load();
    },
    setSearch(text: string) {
      search.value = text;
      return list.load();
    },
    async importCloudToLocal(source: CloudCreativeTemplate, categoryId: string) {
      const template = await api.creativeTemplate.invoke('importLocal', plain(source), categoryId);
      templates.value = [template, ...templates.value];
    },
    async fetchCategories() {
      categories.value = await api.creativeTemplate.invoke('listCategories');
    },
    createCategory: categoryChanges.create,
    updateCategory: categoryChanges.update,
    async deleteCategory(id: string) {
      await categoryChanges.remove(id);
      templates.value = templates.value.filter((template) => template.category_id !== id);
      if (activeCategoryId.value === id) activeCategoryId.value = null;
    },
  };
}

/** A refusal is an answer with `ok` false; these fail only when the call itself does. */
function useSubmissions({ templates, fetchTemplates }: ReturnType<typeof useLocalTemplates>) {
  const submittingIds = reactive(new Set<string>());

  async function change(id: string, send: () => Promise<CloudActionResult>) {
    submittingIds.add(id);
    try {
      const result = await send();
      const template = await api.creativeTemplate.invoke('get', id); // a refusal may have told its state too
      templates.value = withUpdated(templates.value, id, template);
      return result;
    } finally {
      submittingIds.delete(id);
    }
  }

  return {
    submittingIds,
    submitTemplateToCloud: (templateId: string, cloudCategoryId: number) =>
      change(templateId, () => api.creativeTemplate.invoke('submitToCloud', { templateId, cloudCategoryId })),
    withdrawSubmission: (id: string) => change(id, () => api.creativeTemplate.invoke('withdrawSubmission', id)),
    /** The cloud is asked about a hundred at most, so those that it is known to have come first. */
    async syncSubmissionStatus() {
      const ids = templates.value
        .toSorted((a, b) => Number(!a.submission_status) - Number(!b.submission_status))
        .map(({ id }) => id);
      if (!ids.length) return undefined;
      const result = await api.creativeTemplate.invoke('syncSubmissionStatus', ids);
      await fetchTemplates();
      return result;
    },
  };
}

/** One page of the cloud's templates. Loads never fail: they leave their reason in `cloudError`. */
function useCloudTemplates() {
  const cloudCategories = shallowRef<CloudTemplateCategory[]>([]);
  const cloudTemplates = shallowRef<CloudCreativeTemplate[]>([]);
  const { loading: cloudLoading, run } = useNewest();
  const cloudError = ref<string>();
  const cloudTotal = ref(0);
  const cloudPage = ref(1);
  const cloudPageSize = ref(24);
  const cloudActiveCategoryId = ref<number | null>(null);
  const cloudSearch = ref('');

  /** `isQuiet` keeps a failure from standing in place of a list that did load. */
  async function fetchCloudCategories({ isQuiet = false } = {}) {
    cloudCategories.value = await api.creativeTemplate.invoke('cloudCategories').catch((error) => {
      if (!isQuiet) cloudError.value = translateError(messageOf(error));
      return [];
    });
  }

  /** A page behind the last one, from which templates have gone, gives way to the first. */
  async function fetchCloudTemplates(): Promise<void> {
    cloudError.value = undefined;
    const asked = { page: cloudPage.value, pageSize: cloudPageSize.value };
    const filter = { categoryId: cloudActiveCategoryId.value ?? undefined, search: cloudSearch.value || undefined };
    const show = (found: typeof asked & { items: CloudCreativeTemplate[]; total: number }) => {
      cloudTemplates.value = found.items;
      cloudTotal.value = found.total;
      cloudPage.value = found.page;
      cloudPageSize.value = found.pageSize;
    };
    const isShown = await run(api.creativeTemplate.invoke('cloudList', { ...asked, ...filter }), show, (error) => {
      cloudError.value = translateError(messageOf(error));
      show({ ...asked, items: [], total: 0 });
    });
    if (isShown && cloudPage.value > 1 && !cloudTemplates.value.length) await setCloudPage(1);
  }

  function setCloudPage(page: number) {
    cloudPage.value = page;
    return fetchCloudTemplates();
  }

  return {
    cloudCategories,
    cloudTemplates,
    cloudLoading,
    cloudError,
    cloudTotal,
    cloudPage,
    cloudPageSize,
    cloudActiveCategoryId,
    cloudSearch,
    fetchCloudCategories,
    fetchCloudTemplates,
    setCloudPage,
    setCloudActiveCategory(id: number | null) {
      cloudActiveCategoryId.value = id;
      return setCloudPage(1);
    },
    setCloudSearch(text: string) {
      cloudSearch.value = text;
      return setCloudPage(1);
    },
  };
}

/** Lists and filters of the page "创意模板", which stay from one visit to the next. */
export const useCreativeTemplateStore = defineStore('creativeTemplates', () => {
  const local = useLocalTemplates();
  return { ...local, ...useSubmissions(local), ...useCloudTemplates() };
});
