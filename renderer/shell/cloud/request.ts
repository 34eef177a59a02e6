// Every request of the pages to the cloud: headers, readable errors, and the renewal or the end of the login.

import { getCloudApiBase } from '#common/cloud/address';
import { messageOf } from '#common/errors';
import { getDeviceId } from './deviceId';
import { clearCloudAuth, currentLogin, getCloudToken, setCloudToken } from './token';

/** These ask for a token themselves: a 401 there is the caller's to judge, and ends no login. */
const NO_AUTO_REFRESH_PATHS = ['/auth/login', '/auth/register', '/auth/refresh'];
const REFRESHABLE = ['Token expired', 'Token not provided'];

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
  const response = await sendAuthorised({ method, path, body, withDeviceId }, currentLogin());
  const answer = await response.json().catch(() => undefined);
  if (answer === undefined) {
    throw new Error(response.ok ? '服务器返回了无效的响应' : `服务器错误 (${response.status})`);
  }
  if (!response.ok) throw new CloudRefusal(errorOf(answer) || `HTTP ${response.status}`, response.status);
  return answer as Answer;
}

/** Renews an expired token once and asks again; any other 401 ends the login. */
async function sendAuthorised(call: Call, login: number, isRepeat = false): Promise<Response> {
  const usedToken = getCloudToken();
  const response = await send(call, usedToken);
  if (response.status !== 401) return response;

  const reason = errorOf(await response.json().catch(() => undefined));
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

async function send({ method, path, body, withDeviceId }: Call, token: string | null): Promise<Response> {
  const isForm = body instanceof FormData;
  const headers = new Headers();
  if (!isForm) headers.set('Content-Type', 'application/json');
  if (token) headers.set('Authorization', `Bearer ${token}`);
  const projectKey = runtimeConfig.oemProjectKey.trim();
  if (projectKey) headers.set('X-OEM-Project-Key', projectKey);
  if (withDeviceId) headers.set('X-Device-Id', await getDeviceId());
  try {
    return await fetch(getCloudApiBase(runtimeConfig) + path, {
      method,
      headers,
      body: isForm ? body : body && JSON.stringify(body),
    });
  } catch (error) {
    const message = error instanceof Error ? error.message : '';
    throw new Error(message.includes('fetch') ? '网络请求失败，请检查网络连接' : message || '网络异常');
  }
}

function errorOf(answer: unknown): string {
  const error = (answer as { error?: unknown } | null | undefined)?.error;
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

  let response: Response;
  try {
    response = await fetch(`${getCloudApiBase(runtimeConfig)}/auth/refresh`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${startingToken}` },
    });
  } catch (error) {
    if (getCloudToken() !== startingToken) return getCloudToken();
    throw new AuthRefreshTransientError(messageOf(error, 'AUTH_REFRESH_NETWORK'));
  }
  if (response.status === 401 || response.status === 403) return newerToken();
  if (!response.ok) throw new AuthRefreshTransientError(`AUTH_REFRESH_HTTP_${response.status}`);
  const answer = (await response.json().catch(() => undefined)) as { token?: unknown } | undefined;
  if (typeof answer?.token !== 'string' || !answer.token) return newerToken();
  if (getCloudToken() !== startingToken) return getCloudToken();
  setCloudToken(answer.token);
  return answer.token;
}

/** Tells the pages that the login has ended; the boot signs out and leads to the login page. */
export function dispatchAuthExpired(reason: string) {
  window.dispatchEvent(new CustomEvent('cloud-auth-expired', { detail: { reason } }));
}
