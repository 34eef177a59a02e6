// The pages' login token: held in memory, kept in the protected storage and mirrored to the back end.
import { createEventHook } from '@vueuse/core';
import { forgetFrame } from '#bridge/page/keptFrame';
import type { CloudUser } from '#common/cloud/account';
import { LOGIN_SECRET } from '#common/protocol/boot';
import { keepSecret, recallSecret } from '../secrets';
import { readStored, writeStored } from '../storage';

/** The signed-in account's record, kept for a start without a connection. */
const USER_KEY = 'cloud_user';

let token: string | null = null;
let login = 0;

export function getCloudToken(): string | null {
  return token;
}

/** Another number after every sign-in and sign-out: what an earlier login asked for changes nothing any more. */
export function currentLogin(): number {
  return login;
}

export function recallUser(): CloudUser | undefined {
  return readStored(USER_KEY) as CloudUser | undefined;
}

/** Who the cloud says is signed in */
export function keepUser(user: CloudUser) {
  const isKnown = recallUser()?.id === user?.id;
  writeStored(USER_KEY, user);
  if (!isKnown) pushToBackEnd();
}

const loginEnded = createEventHook();

/** At a sign-out, and when the login expires. Work that has not begun ends there, or the next account would pay for it. */
export const onLoginEnd = loginEnded.on;

/** With the account's id: what one account has paid for is fetched for no other. */
function pushToBackEnd() {
  api.cloud.setToken(token, recallUser()?.id).catch((error) => console.warn('[CloudAuth] token push failed:', error));
}

let restored: Promise<void> | undefined;

/** Brings back the login of the last run, once. The back end has it before any page can ask for what needs it. */
export function restoreCloudToken(): Promise<void> {
  restored ??= recallSecret(LOGIN_SECRET).then((kept) => {
    token = kept;
    if (token) pushToBackEnd();
  });
  return restored;
}

/** A new token of the same login. */
export function setCloudToken(value: string) {
  token = value;
  void keepSecret(LOGIN_SECRET, value);
  pushToBackEnd();
}

/** `keepUser` tells whose it is; an earlier account may have left its record. */
export function startCloudLogin(value: string) {
  login += 1;
  localStorage.removeItem(USER_KEY);
  setCloudToken(value);
}

export function clearCloudAuth() {
  login += 1;
  token = null;
  void keepSecret(LOGIN_SECRET, null);
  localStorage.removeItem(USER_KEY);
  forgetFrame(); // it names the account
  pushToBackEnd();
  void loginEnded.trigger();
}
