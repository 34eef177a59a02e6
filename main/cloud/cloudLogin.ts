// The back end's copy of the cloud login. The pages own it and push it; nothing of it is stored here, and every run
// starts signed out.
import { getCloudApiBase } from '#common/cloud/address';
import { messageOf } from '#common/errors';
import { parseRecord } from '#common/loose';
import { hideSecrets, type RequestOptions, type Response, sendRequest } from '#main/core/http';
import { getRuntimeConfig } from '#main/core/installation/runtimeConfig';
import { pushToAllWindows } from '#main/core/windows';

const REFRESH_LIMIT_MS = 60_000;

let token: string | null = null;
/** Who is signed in; 0 while no page has told */
let accountId = 0;
let takeUpWork = (_accountId: number) => {};
/** Every token since the last sign-out */
const tokensOfLogin = new Set<string>();
/** Every token of this run */
const allTokens = new Set<string>();
let loginEnd = new AbortController();
let refreshInFlight: Promise<string | null> | undefined;
let wasRefused = false;

/** A renewal that failed without being refused: the request at hand fails, the login stays. */
class CloudTokenRefreshTransientError extends Error {
  override name = 'CloudTokenRefreshTransientError';
}

/** Without an account it stays the same: a page may not know it yet. */
export function setCloudToken(value?: string | null, account = accountId): void {
  token = value || null;
  if (token) {
    tokensOfLogin.add(token);
    allTokens.add(token);
    if (account === accountId) return;
    accountId = account;
    takeUpWork(account);
    return;
  }
  accountId = 0;
  tokensOfLogin.clear();
  loginEnd.abort();
  loginEnd = new AbortController();
}

export function getCloudAccountId(): number {
  return accountId;
}

/** Called with each account that signs in: what an earlier run of the application has ordered for it may be there. */
export function onSignIn(work: (accountId: number) => void): void {
  takeUpWork = work;
}

/** Aborts when the present login ends. */
export function loginSignal(): AbortSignal {
  return loginEnd.signal;
}

/** What the cloud says may quote the token that it refuses, and the login may have ended since. */
export function hideLogin(text: string): string {
  return hideSecrets(text, [...allTokens]);
}

/** False once the login of that token has ended: what it began never goes on at the cost of a later one. */
export function isOfCurrentLogin(usedToken: string): boolean {
  return tokensOfLogin.has(usedToken);
}

/**
 * For what an account has paid for, when the login with which it was ordered is no good any more: the token of a later
 * one of the same account. Null while there is none.
 */
export function laterTokenOf(payer: number, usedToken: string): string | null {
  return payer && payer === accountId && token !== usedToken ? token : null;
}

export function getCloudToken(): string | null {
  return token;
}

export function requireCloudToken(): string {
  if (!token) throw new Error('Cloud login required');
  return token;
}

export function cloudUrl(path: string): string {
  return getCloudApiBase(getRuntimeConfig()) + path;
}

/** The cloud's OpenAI-compatible model gateway. */
export function getCloudGatewayUrl(): string {
  return cloudUrl('/gateway');
}

/** Renews the token, in one request for all who ask meanwhile. Null: there is no login any more, or no token came. */
export function refreshCloudToken(): Promise<string | null> {
  refreshInFlight ??= requestNewToken().finally(() => {
    refreshInFlight = undefined;
  });
  return refreshInFlight;
}

async function requestNewToken(): Promise<string | null> {
  const startingToken = token;
  if (!startingToken) return null;
  wasRefused = false;
  // A token that the pages pushed meanwhile wins over the answer, and a sign-out is never undone by it.
  const pushedMeanwhile = () => (token === startingToken ? null : token);

  let response: Response;
  let answer: { token?: unknown } | undefined;
  try {
    response = await sendRequest(cloudUrl('/auth/refresh'), {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${startingToken}` },
      timeoutMs: REFRESH_LIMIT_MS,
    });
    answer = parseRecord(await response.text());
  } catch (error) {
    if (token !== startingToken) return token;
    throw new CloudTokenRefreshTransientError(messageOf(error), { cause: error });
  }
  if (response.status === 401 || response.status === 403) {
    wasRefused = true;
    return pushedMeanwhile();
  }
  if (!response.ok) throw new CloudTokenRefreshTransientError('服务暂时不可用，请稍后重试');
  if (typeof answer?.token !== 'string' || !answer.token) return pushedMeanwhile();
  if (token !== startingToken) return token;
  setCloudToken(answer.token);
  pushToAllWindows('cloud:tokenUpdated', { token: answer.token });
  return token;
}

/** Ends the login in every window. */
function notifyCloudAuthExpired(reason: string): void {
  setCloudToken(null);
  pushToAllWindows('cloud:authExpired', { reason });
}

/**
 * After a 401: the token to try again with, or null when the 401 stands. Ends the login when the renewal was refused.
 * `usedToken` is the one that was turned down: where another is held by now, there is nothing to renew.
 */
export async function renewCloudToken(usedToken: string, reason: string): Promise<string | null> {
  if (!isOfCurrentLogin(usedToken)) return null;
  if (token !== usedToken) return token;
  const renewed = await refreshCloudToken();
  if (!isOfCurrentLogin(usedToken)) return null; // another account may have signed in meanwhile
  // Several calls may have waited for the same refusal, and the user may have signed out: it is told once.
  if (!renewed && token && wasRefused) notifyCloudAuthExpired(reason);
  return renewed;
}

/**
 * One authorised cloud request, sent again once after a 401; so its body must not be a one-way stream. What asks again
 * and again for work that is paid for names the token with which it began.
 */
export async function fetchWithCloudAuth(
  url: string,
  options: RequestOptions = {},
  reason = 'Cloud API 401',
  usedToken = requireCloudToken(),
): Promise<Response> {
  const send = (bearer: string) => {
    const headers = new Headers(options.headers);
    headers.set('Authorization', `Bearer ${bearer}`);
    const projectKey = getRuntimeConfig().oemProjectKey?.trim();
    if (projectKey) headers.set('X-OEM-Project-Key', projectKey);
    return sendRequest(url, { ...options, headers: [...headers] });
  };
  const response = await send(usedToken);
  if (response.status !== 401) return response;
  const renewed = await renewCloudToken(usedToken, reason);
  if (!renewed) return response;
  await response.body?.cancel();
  return send(renewed);
}
