// Outlives its page: a run goes on while the user is elsewhere, and is seen again on coming back.
import { defineStore } from 'pinia';
import { ref, shallowRef } from 'vue';
import type { VectorizeProgress } from '#common/records/knowledge';
import { onLoginEnd } from '#shell/cloud/token';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { useLoadedList } from '#shell/stores/recordList';

export const useVectorizeStore = defineStore('vectorize', () => {
  const { records: stats, loading, load: fetchStats } = useLoadedList(() => api.vectorize.invoke('stats'));
  const vectorizing = ref(false);
  /** The last event of the run under way, or of the last one */
  const progress = shallowRef<VectorizeProgress | null>(null);

  // The back end ends the run. What it says of login and credit must not be taken for the next account's.
  onLoginEnd(() => {
    api.vectorize.offProgress();
    progress.value = null;
  });

  /** Callers start none while another is under way. */
  async function run<Result>(call: () => Promise<Result>): Promise<Result> {
    vectorizing.value = true;
    progress.value = null;
    api.vectorize.onProgress((event) => {
      progress.value = event;
    });
    try {
      const result = await call();
      await fetchStats();
      return result;
    } finally {
      vectorizing.value = false;
      api.vectorize.offProgress();
    }
  }

  async function runAndRefreshBalances<Result>(call: () => Promise<Result>): Promise<Result> {
    const result = await run(call);
    const refreshed = useCloudAuthStore().refreshBalancesThrottled();
    refreshed.catch(() => {});
    return result;
  }

  return {
    stats,
    loading,
    vectorizing,
    progress,
    fetchStats,
    vectorizeDocument: (id: string) => runAndRefreshBalances(() => api.vectorize.invoke('document', id)),
    vectorizeCategory: (id: string) => runAndRefreshBalances(() => api.vectorize.invoke('category', id)),
    vectorizeAll: () => runAndRefreshBalances(() => api.vectorize.invoke('all')),
    resetCategory: (id: string) => run(() => api.vectorize.invoke('resetCategory', id)),
    reembedAll: () => runAndRefreshBalances(() => api.vectorize.reembedAll()),
  };
});
