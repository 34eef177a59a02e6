// Every request of the pages to the cloud: headers, readable errors, and the renewal or the end of the login.

import { getCloudApiBase } from '#common/cloud/address';
import { messageOf } from '#common/errors';
import { membersOf } from '#common/loose';
import { translateError } from '../errorMessages';
import { getDeviceId } from './deviceId';
import { clearCloudAuth, currentLogin, getCloudToken, setCloudToken } from './token';

/** These ask for a token themselves: a 401 there is the caller's to judge, and ends no login. */
const NO_AUTO_REFRESH_PATHS = ['/auth/login', '/auth/register', '/auth/refresh'];
const REFRESHABLE = ['Token expired', 'Token not provided'];

const LIMIT_MS = 60_000;
const UPLOAD_LIMIT_MS = 5 * 60_000;

/** A renewal that failed without being refused: the request at hand fails, the login stays. */
class AuthRefreshTransientError extends Error {
  override name = 'AuthRefreshTransientError';
}

/** The cloud's own answer to a request that it did not carry out */
export class CloudRefusal extends Error {
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}

type Method = 'GET' | 'POST' | 'DELETE';

interface Call {
  method: Method;
  path: string;
  body?: FormData | object;
  withDeviceId?: boolean;
}

/** The parsed answer of a success; everything else is an error whose message can be shown. */
export async function request<Answer>(
  method: Method,
  path: string,
  body?: FormData | object,
  { withDeviceId = false } = {},
): Promise<Answer> {
  const { ok, status, data } = await sendAuthorised({ method, path, body, withDeviceId }, currentLogin());
  if (data === undefined) throw new Error(ok ? '服务器返回了无效的响应' : translateError(`服务器错误 (${status})`));
  if (!ok) throw new CloudRefusal(errorOf(data) || `HTTP ${status}`, status);
  return data as Answer;
}

/** Renews an expired token once and asks again; any other 401 ends the login. */
async function sendAuthorised(call: Call, login: number, isRepeat = false): Promise<Received> {
  const usedToken = getCloudToken();
  const received = await send(call, usedToken);
  if (received.status !== 401) return received;

  const reason = errorOf(received.data);
  if (NO_AUTO_REFRESH_PATHS.includes(call.path)) throw new Error(reason || '认证失败');
  const isSameLogin = () => login === currentLogin();
  if (!isRepeat && isSameLogin() && REFRESHABLE.includes(reason)) {
    const renewed = getCloudToken() === usedToken ? await refreshToken() : getCloudToken();
    if (renewed && isSameLogin()) return sendAuthorised(call, login, true);
  }
  if (isSameLogin()) {
    clearCloudAuth();
    dispatchAuthExpired(reason || 'unknown');
  }
  throw new Error('AUTH_EXPIRED');
}

async function send({ method, path, body, withDeviceId }: Call, token: string | null): Promise<Received> {
  const isForm = body instanceof FormData;
  const headers = new Headers();
  if (!isForm) headers.set('Content-Type', 'application/json');
  if (token) headers.set('Authorization', `Bearer ${token}`);
  const projectKey = runtimeConfig.oemProjectKey.trim();
  if (projectKey) headers.set('X-OEM-Project-Key', projectKey);
  if (withDeviceId) headers.set('X-Device-Id', await getDeviceId());
  if (isForm) return exchange(path, { method, headers, body }, UPLOAD_LIMIT_MS);
  return exchange(path, { method, headers, body: body && JSON.stringify(body) });
}

interface Received {
  ok: boolean;
  status: number;
  /** Undefined when it is no JSON */
  data: unknown;
}

/** Fails unless the whole answer comes in time. */
async function exchange(path: string, init: RequestInit, limitMs = LIMIT_MS): Promise<Received> {
  try {
    const signal = AbortSignal.timeout(limitMs);
    const response = await fetch(getCloudApiBase(runtimeConfig) + path, { ...init, signal });
    const data = await response.json().catch((error) => {
      if (!(error instanceof SyntaxError)) throw error;
    });
    return { ok: response.ok, status: response.status, data };
  } catch (error) {
    if (error instanceof TypeError) throw new Error('网络请求失败，请检查网络连接');
    const isLate = error instanceof DOMException && error.name === 'TimeoutError';
    throw new Error(isLate ? '请求超时，请检查网络后重试' : messageOf(error, '网络异常'));
  }
}

function errorOf(answer: unknown): string {
  const { error } = membersOf(answer);
  return typeof error === 'string' ? error : '';
}

let refreshing: Promise<string | null> | undefined;

/** Renews the token, in one request for all who ask meanwhile. Null: there is no login any more, or no token came. */
function refreshToken(): Promise<string | null> {
  refreshing ??= requestNewToken().finally(() => {
    refreshing = undefined;
  });
  return refreshing;
}

async function requestNewToken(): Promise<string | null> {
  const startingToken = getCloudToken();
  if (!startingToken) return null;
  // A token that came meanwhile wins over the answer, and a sign-out is never undone by it.
  const newerToken = () => (getCloudToken() === startingToken ? null : getCloudToken());

  let received: Received;
  try {
    received = await exchange('/auth/refresh', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${startingToken}` },
    });
  } catch (error) {
    if (getCloudToken() !== startingToken) return getCloudToken();
    throw new AuthRefreshTransientError(messageOf(error));
  }
  const { ok, status, data } = received;
  if (status === 401 || status === 403) return newerToken();
  if (!ok) throw new AuthRefreshTransientError('服务暂时不可用，请稍后重试');
  const { token } = membersOf(data);
  if (typeof token !== 'string' || !token) return newerToken();
  if (getCloudToken() !== startingToken) return getCloudToken();
  setCloudToken(token);
  return token;
}

/** Tells the pages that the login has ended; the boot signs out and leads to the login page. */
export function dispatchAuthExpired(reason: string) {
  window.dispatchEvent(new CustomEvent('cloud-auth-expired', { detail: { reason } }));
}
