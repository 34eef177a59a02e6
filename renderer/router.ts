import { createRouter, createWebHashHistory } from 'vue-router';
import { routes } from './routes';
import { getCloudToken, restoreCloudToken } from './shell/cloud/token';

export const router = createRouter({ history: createWebHashHistory(), routes });

// Only whether a login is held counts here; one that the cloud no longer accepts ends with the first refused request.
router.beforeEach(async (to) => {
  await restoreCloudToken();
  const isSignedIn = Boolean(getCloudToken());
  if (to.matched.some((record) => record.meta.requiresAuth) && !isSignedIn) return '/login';
  if (to.meta.guest && isSignedIn) return '/chat';
});
