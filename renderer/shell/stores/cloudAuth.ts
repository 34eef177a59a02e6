/*
 * Holds the signed-in cloud account as reactive state and passes its rights and models on to the
 * back end. A sign-in, or a start with a stored token, leads to loadAccount, which brings models,
 * rights and balances together, and then to loadDetails for prices, plans and announcement.
 * Requests remember the login they began under, and an answer that arrives under another login is
 * dropped. A rising load number settles which of several overlapping loads may write a part. The
 * stored user is shown, and failed first loads are repeated, only after init has been called.
 */
import { defineStore } from 'pinia';
import { ref, shallowReactive, shallowRef, toRefs } from 'vue';
import {
  type BalanceType,
  type BillingRule,
  type CloudBalance,
  type CloudModel,
  type CloudPermissions,
  type CloudQuotas,
  type CloudUser,
  DEFAULT_PERMISSIONS,
  type LoginAnswer,
  type RegisterBonus,
  type UserPlan,
} from '#common/cloud/account';
import type { CloudAnnouncement } from '#common/cloud/site';
import { messageOf } from '#common/errors';
import { cloudAuth, cloudClient, type Registration } from '../cloud/endpoints';
import {
  clearCloudAuth,
  currentLogin,
  getCloudToken,
  keepUser,
  recallUser,
  setCloudToken,
  startCloudLogin,
} from '../cloud/token';
import { createBalanceRefresh } from './balanceRefresh';
import { keepAsking } from './keepAsking';

interface Account {
  user: CloudUser | null;
  models: CloudModel[];
  permissions: CloudPermissions;
  balances: CloudBalance[];
  /** Null while the cloud does not tell them */
  quotas: CloudQuotas | null;
  billingRules: BillingRule[];
  plans: UserPlan[];
  announcement: CloudAnnouncement | null;
}

export type AccountPart = keyof Account;

/**
 * Both the starting state and what a reset returns to. Its arrays are shared by reference, so a
 * part has to be replaced whole: pushing into account.models could alter this constant and outlive
 * the reset.
 */
const NO_ACCOUNT: Account = {
  user: null,
  models: [],
  permissions: DEFAULT_PERMISSIONS,
  balances: [],
  quotas: null,
  billingRules: [],
  plans: [],
  announcement: null,
};

/**
 * Compared by exact text in refreshToken; another failure, such as a lost connection, leaves the
 * user signed in.
 */
const LOGIN_REFUSALS = ['Token expired', 'Token invalid', 'Token not provided', 'User not found', 'AUTH_EXPIRED'];

/** The signed-in account: who it is, what it may do, and what it has. */
export const useCloudAuthStore = defineStore('cloudAuth', () => {
  const account = shallowReactive({ ...NO_ACCOUNT });
  const isLoggedIn = ref(false);
  /** While sign-in or registration runs */
  const loading = ref(false);
  /** The gift of a registration, until its notice takes it */
  const pendingBonus = shallowRef<RegisterBonus | null>(null);

  const balanceRefresh = createBalanceRefresh(refreshBalances);
  // Whether a load has succeeded since the last reset; once true, it ends the retries that init
  // sets up.
  const hasData = ref(false);
  /** Whether the cloud has told a part, or was asked in vain; neither while the first answer is on its way */
  const heard = shallowRef<Partial<Record<AccountPart, boolean>>>({});
  let loads = 0;
  /** Loads overlap. For each part the newest one that has brought it; the balances stand for all that comes with them. */
  const broughtBy = new Map<AccountPart, number>();
  // Say loads 1 and 2 overlap: once 2 has brought the balances, 1 < 2 and the answer of 1 is
  // dropped. Had 2 failed, nothing would be noted, 1 < 0 is false, and 1 still counts.
  const isOvertaken = (part: AccountPart, load: number) => load < (broughtBy.get(part) ?? 0);

  function syncTokenState() {
    isLoggedIn.value = Boolean(getCloudToken());
  }

  function availableBalance(type: BalanceType): number {
    // A quota total wins even when it is 0, as ?? passes over only null and undefined; next comes
    // the amount in the balances, and last 0.
    const total = account.quotas?.balances?.[type]?.total;
    return Number(total ?? account.balances.find((balance) => balance.type === type)?.amount ?? 0);
  }

  function setUser(user: CloudUser) {
    account.user = user;
    keepUser(user);
  }

  async function signIn(asked: Promise<LoginAnswer & { bonus?: RegisterBonus }>): Promise<CloudUser> {
    // Keeps the loop of init from loading alongside. If loadAccount fails, clearing the mark lets
    // that loop take over.
    loading.value = true;
    try {
      const { token, user, bonus } = (await asked) ?? {};
      if (!token) throw new Error('服务器返回了无效的响应');
      startCloudLogin(token);
      // Comes after the new login has started, as syncTokenState reads the token, and before
      // setUser, whose user it would wipe.
      resetAccount();
      setUser(user);
      if (bonus) pendingBonus.value = bonus;
      const load = ++loads;
      // Sign-in waits for models, rights and balances only. The details follow on their own, and a
      // failed load does not undo the sign-in.
      if (await loadAccount(load)) void loadDetails(load);
      return user;
    } finally {
      loading.value = false;
    }
  }

  const login = (username: string, password: string) => signIn(cloudAuth.login(username, password));
  const register = (data: Registration) => signIn(cloudAuth.register(data));

  function resetAccount() {
    syncTokenState();
    balanceRefresh.stop();
    hasData.value = false;
    heard.value = {};
    broughtBy.clear();
    Object.assign(account, NO_ACCOUNT);
  }

  function logout() {
    // Clearing comes first so that the reset finds no token; the mirror comes last so that it
    // sends empty model lists and the default rights.
    clearCloudAuth();
    resetAccount();
    mirrorToBackEnd('');
  }

  function mirrorRights() {
    const { allow_custom_provider, allow_custom_embedding, allow_custom_matting_provider } = account.permissions;
    return api.cloud.setPermissions({ allow_custom_provider, allow_custom_embedding, allow_custom_matting_provider });
  }

  /** The back end enforces the rights and calls the models. */
  function mirrorToBackEnd(preferredEmbeddingModel: string) {
    const { models } = account;
    const embeddingModels = models.filter(({ type }) => type === 'embedding');
    Promise.all([
      mirrorRights(),
      api.cloud.setEmbeddingModels(embeddingModels.map(({ id, model_id, name }) => ({ id, model_id, name }))),
      api.cloud.setModels(models),
      api.cloud.setPreferredEmbeddingModel(preferredEmbeddingModel),
    ]).catch(warnOfMirror);
  }

  async function fetchMe() {
    const login = currentLogin();
    const user = await cloudAuth.me();
    if (login === currentLogin()) setUser(user);
  }

  /** Renews the token before it expires; the cloud client does so by itself afterwards. */
  async function refreshToken() {
    const login = currentLogin();
    try {
      const { token } = await cloudAuth.refresh();
      if (token && login === currentLogin()) setCloudToken(token);
    } catch (error) {
      if (login === currentLogin() && LOGIN_REFUSALS.includes(messageOf(error))) logout();
      throw error;
    }
  }

  /** Models, rights and balances. Answers whether they came, and still count. */
  async function loadAccount(load: number): Promise<boolean> {
    const login = currentLogin();
    // Runs alongside the cloud requests. Its failure is caught here, so a setting that cannot be
    // read counts as no preference.
    const preferred = api.settings.invoke('get', 'cloud_embedding_model').catch(() => null);
    try {
      const [{ models }, rights, { balances }, quotas] = await Promise.all([
        cloudClient.myModels(),
        cloudClient.myPermissions(),
        cloudClient.myBalance(),
        cloudClient.myQuotas().catch(() => null),
      ]);
      // Awaited before the check below, so that no other load or login can slip in between the
      // check and the writes.
      const preferredEmbeddingModel = (await preferred) ?? '';
      if (login !== currentLogin() || isOvertaken('balances', load)) return false;
      broughtBy.set('balances', load);
      // Later spreads win: policies of the quotas override what was held, and the user's rights
      // override both. With a policy of false and a right of true for one permission, the result
      // is true.
      const permissions = { ...account.permissions, ...quotas?.policies, ...rights.permissions };
      Object.assign(account, { models: models ?? [], permissions, balances: balances ?? [], quotas });
      mirrorToBackEnd(preferredEmbeddingModel);
    } catch (error) {
      console.error('[CloudAuth] fetchCloudData error:', messageOf(error));
      // Applies only while no load has succeeded. Plans and billing rules are marked too, because
      // loadDetails does not run after a failure and they would seem to be still on their way.
      if (!hasData.value && login === currentLogin()) {
        heard.value = { models: false, balances: false, plans: false, billingRules: false };
      }
      return false;
    }
    hasData.value = true;
    heard.value = { ...heard.value, models: true, balances: true };
    balanceRefresh.noteLoaded();
    balanceRefresh.start();
    return true;
  }

  /** Prices, plans and announcement: in place of one that does not come, what an earlier load has brought stays. */
  async function loadDetails(load: number) {
    const login = currentLogin();
    const keep = async <Part extends AccountPart>(part: Part, answer: Promise<Account[Part]>) => {
      // Undefined stands for a failed request, since null is a valid answer for the announcement.
      const value = await answer.catch(() => undefined);
      if (login !== currentLogin() || isOvertaken(part, load)) return;
      if (value !== undefined) {
        broughtBy.set(part, load);
        account[part] = value;
      }
      // A part stays heard if an earlier load of this login has brought it, even when this one
      // failed.
      heard.value = { ...heard.value, [part]: broughtBy.has(part) };
    };
    await Promise.all([
      keep(
        'billingRules',
        cloudClient.myBillingRules().then(({ billing_rules }) => billing_rules ?? []),
      ),
      keep(
        'plans',
        cloudClient.myPlans().then(({ plans }) => plans ?? []),
      ),
      keep(
        'announcement',
        cloudClient.currentAnnouncement().then(({ announcement }) => readAnnouncement(announcement)),
      ),
    ]);
  }

  /** Loads all data of the account anew; never fails. */
  async function fetchCloudData() {
    const load = ++loads;
    if (await loadAccount(load)) await loadDetails(load);
  }

  async function refreshBalances() {
    if (!getCloudToken()) return;
    const login = currentLogin();
    const [{ balances }, quotas] = await Promise.all([
      cloudClient.myBalance(),
      cloudClient.myQuotas().catch(() => null),
    ]);
    if (login !== currentLogin()) return;
    const permissions = { ...account.permissions, ...quotas?.policies };
    Object.assign(account, { balances: balances ?? [], quotas, permissions });
    mirrorRights().catch(warnOfMirror);
    balanceRefresh.noteLoaded();
  }

  async function changePassword(oldPassword: string, newPassword: string) {
    await cloudAuth.changePassword(oldPassword, newPassword);
  }

  function init() {
    syncTokenState();
    account.user = (isLoggedIn.value && recallUser()) || null;
    // Without the cloud the account of the last run stays shown.
    keepAsking(
      () => isLoggedIn.value && !hasData.value && !loading.value,
      () => fetchMe().then(fetchCloudData),
    );
  }

  function consumeBonus(): RegisterBonus | null {
    const bonus = pendingBonus.value;
    pendingBonus.value = null;
    return bonus;
  }

  // toRefs makes each part a ref of its own, so the store offers them flat and a write to one of
  // them still lands in the account object.
  return {
    ...toRefs(account),
    isLoggedIn,
    loading,
    pendingBonus,
    heard,
    availableBalance,
    login,
    register,
    logout,
    fetchMe,
    refreshToken,
    fetchCloudData,
    refreshBalances,
    refreshBalancesThrottled: balanceRefresh.refresh,
    syncTokenState,
    changePassword,
    init,
    consumeBonus,
  };
});

function warnOfMirror(error: unknown) {
  console.warn('[CloudAuth] the back end did not take the account:', error);
}

/**
 * An announcement without an id counts as none; absent texts become empty strings.
 */
function readAnnouncement(value?: CloudAnnouncement | null): CloudAnnouncement | null {
  if (!value?.id) return null;
  const { id, title, content, updated_at } = value;
  return { id: Number(id), title: title ?? '', content: content ?? '', updated_at: updated_at ?? '' };
}
