import { createRouter, createWebHashHistory } from 'vue-router';
import { getCloudToken, restoreCloudToken } from './cloud/token';
import { routes } from './routes';

export const router = createRouter({ history: createWebHashHistory(), routes });

// Only whether a login is held counts here; one that the cloud no longer accepts ends with the first refused request.
router.beforeEach(async (to) => {
  await restoreCloudToken();
  const isSignedIn = Boolean(getCloudToken());
  if (to.matched.some((record) => record.meta.requiresAuth) && !isSignedIn) return '/login';
  if (to.meta.guest && isSignedIn) return '/chat';
});

/** Whether an address has a real page yet. Controls that lead to pages of other areas show themselves only then. */
export function hasPage(path: string): boolean {
  return Boolean(router.resolve(path).meta.hasPage);
}
