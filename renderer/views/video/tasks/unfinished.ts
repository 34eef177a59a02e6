// Follows every unfinished task of the library, on whatever page: the cloud keeps a video for a day, and the back end
// saves it once it hears that it is there.
import { cloudClient } from '#shell/cloud/endpoints';
import { CloudRefusal } from '#shell/cloud/request';
import { currentLogin } from '#shell/cloud/token';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { keepAsking } from '#shell/stores/keepAsking';
import { buildSyncPayload } from './syncInput';

/** Those that a page or a canvas asks about itself */
export const polledTasks = new Set<string>();

/** By task, the last login that the cloud knew no such task of. It may be another account's, so the next one asks again. */
const unknownTo = new Map<string, number>();

export function noteUnknown(id: string, login: number) {
  unknownTo.set(id, login);
}

async function refresh(id: string, login: number) {
  try {
    const { task } = await cloudClient.refreshVideoTask(id);
    if (task) await api.videoGen.invoke('syncTask', buildSyncPayload(task));
  } catch (error) {
    if (error instanceof CloudRefusal && error.status === 404) noteUnknown(id, login);
    else console.warn('[Video] A task could not be refreshed:', id, error);
  }
}

async function refreshUnfinished() {
  const login = currentLogin();
  for (const id of await api.videoGen.invoke('getUnfinishedIds')) {
    if (login === currentLogin() && unknownTo.get(id) !== login && !polledTasks.has(id)) await refresh(id, login);
  }
}

export function followUnfinishedTasks() {
  const account = useCloudAuthStore();
  keepAsking(() => account.isLoggedIn, refreshUnfinished);
}
