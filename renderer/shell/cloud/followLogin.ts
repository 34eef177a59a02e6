// Keeps the pages' login in step with what the back end and the cloud say about it.
import type { Router } from 'vue-router';
import { useCloudAuthStore } from '../stores/cloudAuth';
import { dispatchAuthExpired } from './request';
import { currentLogin, setCloudToken } from './token';

export function followLogin(router: Router) {
  const account = useCloudAuthStore();

  window.addEventListener('cloud-auth-expired', (event) => {
    const { reason = '' } = (event as CustomEvent<{ reason?: string } | null>).detail ?? {};
    console.warn('[CloudAuth] auth expired:', reason);
    account.logout();
    if (router.currentRoute.value.matched.some((record) => record.meta.requiresAuth)) {
      router.replace({ path: '/login', query: { reason: 'expired' } });
    }
  });

  // A push may cross a sign-in or sign-out on its way. The back end then holds another token by the time it answers.
  async function ifStillHeld(token: string | null, run: () => void) {
    const login = currentLogin();
    const held = await api.cloud.getToken();
    if (held === token && login === currentLogin()) run();
  }
  api.cloud.onTokenUpdated(({ token }) => {
    if (!token) return;
    void ifStillHeld(token, () => {
      setCloudToken(token);
      account.syncTokenState();
    });
  });
  api.cloud.onAuthExpired(({ reason }) => {
    void ifStillHeld(null, () => dispatchAuthExpired(reason || 'main-process'));
  });
}
