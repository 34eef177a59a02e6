// What a user contributes to the cloud, creations and templates, is sent and answered alike.
import type { CloudActionResult } from '#common/cloud/templates';
import { listOf, membersOf, textOf } from '#common/loose';
import { describeFetchError, type RequestOptions } from '#main/core/http';
import { cloudUrl, fetchWithCloudAuth } from './cloudLogin';

const NO_CONTENT = 204;

export interface Answer {
  status: number;
  ok: boolean;
  data: Record<string, unknown>;
}

/** These actions never reject: whatever goes wrong becomes the result's `error`. */
export async function toResult(action: () => Promise<CloudActionResult>): Promise<CloudActionResult> {
  return action().catch((error: Error) => ({ ok: false, error: error.message }));
}

/**
 * `reason` is what the windows are told when the login turns out to have ended. A success without JSON is somebody
 * else's, such as the login page of a hotel's network.
 */
export async function askCloud(path: string, options: RequestOptions, reason: string): Promise<Answer> {
  const response = await fetchWithCloudAuth(cloudUrl(path), options, reason).catch((cause) => {
    throw new Error(`网络请求失败：${describeFetchError(cause) || '未知错误'}`, { cause });
  });
  const { status, ok } = response;
  const data = await response.json().catch(() => undefined);
  if (ok && data === undefined && status !== NO_CONTENT) throw new Error('服务器返回了无效的响应');
  return { status, ok, data: membersOf(data) };
}

/** Why the login, the right or the fields were refused; nothing for any other answer. */
export function contributionRefusalOf({ status, data }: Answer): string | undefined {
  if (status === 401) return '登录已过期，请重新登录';
  if (status === 403) return textOf(data.message) || '当前账号未开启灵感投稿权限';
  if (status === 422) return textOf(listOf(Object.values(membersOf(data.details))[0])[0]) || '参数校验失败';
  return undefined;
}
