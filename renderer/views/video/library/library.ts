// One page of the library, kept up to date by the back end's pushes.

import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue';
import { clamp, pageCount } from '#common/numbers';
import type { VideoGeneration } from '#common/records/videoGeneration';
import { useNewest } from '#shell/stores/newest';

const PAGE_SIZE = 20;

export function useVideoLibrary() {
  const items = shallowRef<VideoGeneration[]>([]);
  const total = ref(0);
  const page = ref(1);
  const filter = reactive({ search: '', status: '', downloadStatus: '' });
  const { loading, run } = useNewest();
  const hasLoaded = ref(false);
  const selectedId = ref('');
  const savingIds = reactive(new Set<string>());
  /** What went wrong with the selected record: its player, its save or its deletion */
  const previewError = ref('');

  const pages = computed(() => pageCount(total.value, PAGE_SIZE));
  const selected = computed(() => items.value.find(({ id }) => id === selectedId.value) ?? items.value[0]);
  // A file that has come or gone makes the last error obsolete too.
  watch([() => selected.value?.id ?? '', () => selected.value?.local_exists], ([id]) => select(id));

  function select(id: string) {
    selectedId.value = id;
    previewError.value = '';
  }

  async function reload() {
    const options = { ...filter, page: page.value, pageSize: PAGE_SIZE };
    const asked = api.videoGen.invoke('list', options).catch(() => undefined); // what is listed stays
    const isNewest = await run(asked, (found) => {
      hasLoaded.value = true;
      if (!found) return;
      items.value = found.items;
      total.value = found.total;
    });
    if (isNewest && (await asked) && page.value > 1 && pages.value === 1) await changePage(1); // no pager is left to lead back
  }

  function changePage(target: number) {
    page.value = clamp(target, 1, pages.value);
    return reload();
  }

  function replace(record: VideoGeneration) {
    if (!items.value.some(({ id }) => id === record.id)) return;
    items.value = items.value.map((item) => (item.id === record.id ? record : item));
  }

  function drop({ id }: { id: string }) {
    items.value = items.value.filter((item) => item.id !== id);
    total.value = Math.max(0, total.value - 1);
  }

  function tell(id: string, error: string) {
    if (selected.value?.id === id) previewError.value = error;
  }

  async function save(id: string) {
    savingIds.add(id);
    const answer = await api.videoGen.invoke('save', id).catch(() => undefined);
    savingIds.delete(id);
    if (answer?.item) replace(answer.item);
    if (answer) tell(id, answer.error ?? '');
  }

  /** The push of the deletion takes the card away; the load fills its place. */
  async function remove(id: string, deleteFile: boolean) {
    const isDeleted = await api.videoGen.invoke('delete', id, deleteFile).catch(() => false);
    if (isDeleted) await reload();
    else tell(id, '删除记录失败');
  }

  onScopeDispose(api.videoGen.onUpdated(replace));
  onScopeDispose(api.videoGen.onDeleted(drop));
  void reload();

  return reactive({
    items,
    page,
    pages,
    filter,
    loading,
    hasLoaded,
    selected,
    savingIds,
    previewError,
    select,
    reload,
    changePage,
    save,
    remove,
  });
}
