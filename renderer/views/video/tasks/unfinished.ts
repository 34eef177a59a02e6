// Follows every unfinished task of the library, on whatever page: the cloud keeps a video for a day, and the back end
// saves it once it hears that it is there.
import { shallowReactive, watch } from 'vue';
import { cloudClient } from '#shell/cloud/endpoints';
import { CloudRefusal } from '#shell/cloud/request';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { keepAsking } from '#shell/stores/keepAsking';
import { isRunning } from '../labels';
import { buildSyncPayload } from './syncInput';

export function followUnfinishedTasks() {
  const account = useCloudAuthStore();
  const unfinished = shallowReactive(new Set<string>());

  api.videoGen.onUpdated(({ id, status }) => void (isRunning(status) ? unfinished.add(id) : unfinished.delete(id)));
  api.videoGen.onDeleted(({ id }) => void unfinished.delete(id));
  watch(
    () => account.isLoggedIn,
    async (isLoggedIn) => {
      unfinished.clear();
      if (!isLoggedIn) return;
      for (const id of await api.videoGen.invoke('getUnfinishedIds')) unfinished.add(id);
    },
    { immediate: true },
  );

  async function refresh(id: string) {
    try {
      const { task } = await cloudClient.refreshVideoTask(id);
      if (task) await api.videoGen.invoke('syncTask', buildSyncPayload(task));
    } catch (error) {
      // Another account's task may become known again with the next sign-in.
      if (error instanceof CloudRefusal && error.status === 404) unfinished.delete(id);
      else console.warn('[Video] A task could not be refreshed:', id, error);
    }
  }

  keepAsking(
    () => account.isLoggedIn && unfinished.size > 0,
    async () => {
      for (const id of [...unfinished]) await refresh(id);
    },
  );
}
