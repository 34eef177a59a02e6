// Cuts a picture out through the cloud's relay, which charges credits for it.
import { openAsBlob } from 'node:fs';
import { basename } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { MattingCloudQuota } from '#common/cloud/gateway';
import { membersOf, numberOf, textOf } from '#common/loose';
import { extensionOf } from '#common/paths';
import type { MattingCallResult } from '#common/records/matting';
import {
  fetchWithCloudAuth,
  getCloudAccountId,
  getCloudGatewayUrl,
  getCloudToken,
  hideLogin,
  laterTokenOf,
} from '#main/cloud/cloudLogin';
import { askCloud } from '#main/cloud/contributions';
import { TaskEnded } from '#main/core/lastingTasks';
import { MAX_FILE_SIZE, redrawForSending, requireContent } from './sourceFile';

const POLL_INTERVAL_MS = 2000;
/** Counts from when the cloud has taken the picture, and never cuts a request short. */
const DEFAULT_TIMEOUT_MS = 90_000;
const UPLOAD_LIMIT_MS = 5 * 60_000;
const QUERY_LIMIT_MS = 60_000;

/** The login is, and stays, no good. */
class LoginRefused extends Error {}

/** The relay looks at the bytes, so whatever is not named here may go up as a JPEG. */
function contentTypeOf(path: string): string {
  const extension = extensionOf(path);
  return extension === 'png' || extension === 'bmp' ? `image/${extension}` : 'image/jpeg';
}

/** A large file is read while it is sent: out of memory it would go in one piece, and everybody else would wait. */
async function openPicture(path: string): Promise<Blob> {
  const type = contentTypeOf(path);
  const redrawn = await redrawForSending(path);
  return redrawn ? new Blob([redrawn], { type }) : openAsBlob(path, { type });
}

async function submit(localPath: string): Promise<string> {
  const body = new FormData();
  body.append('image', await openPicture(localPath), basename(localPath));
  const options = { method: 'POST', body, timeoutMs: UPLOAD_LIMIT_MS };
  const { ok, status, data } = await askCloud('/gateway/matting/segment', options, '云端抠图提交 401');
  if (!ok) throw new Error(textOf(data.error) || `云端提交失败 (HTTP ${status})`);
  if (!data.task_id) throw new Error('云端未返回 task_id');
  return textOf(data.task_id);
}

async function query(path: string, reason: string, orderedWith?: string): Promise<unknown> {
  const url = `${getCloudGatewayUrl()}/matting/${path}`;
  const response = await fetchWithCloudAuth(url, { timeoutMs: QUERY_LIMIT_MS }, reason, orderedWith);
  if (response.ok) return response.json();
  const { error } = membersOf(await response.json().catch(() => null));
  const { status } = response;
  const message = textOf(error) || `查询状态失败 (HTTP ${status})`;
  if (status === 404) throw new TaskEnded(message);
  throw status === 401 || status === 403 ? new LoginRefused(message) : new Error(message);
}

interface Order {
  taskId: string;
  startedAt: number;
  /** Of the login that pays, and its account */
  token: string;
  accountId: number;
}

/** Nothing where the query failed: the picture is paid for, and the next one may find it. */
async function askForStatus(order: Order): Promise<unknown> {
  const path = `status/${encodeURIComponent(order.taskId)}`;
  return query(path, '云端抠图轮询 401', order.token).catch((error) => {
    const next = error instanceof LoginRefused && laterTokenOf(order.accountId, order.token);
    if (next) order.token = next;
    else if (error instanceof TaskEnded || error instanceof LoginRefused) throw error;
  });
}

async function waitForResult(order: Order): Promise<MattingCallResult> {
  const { taskId, startedAt } = order;
  const takenAt = Date.now();
  while (Date.now() - takenAt <= DEFAULT_TIMEOUT_MS) {
    await pause(POLL_INTERVAL_MS);
    const { status, result, error } = membersOf(await askForStatus(order));
    if (status === 'failed') throw new TaskEnded(textOf(error) || '云端抠图失败');
    if (status !== 'completed') continue;
    const { image_url, request_id, elapsed_ms } = membersOf(result);
    if (!image_url) throw new TaskEnded('云端返回 result.image_url 为空');
    return {
      image_url: textOf(image_url),
      request_id: textOf(request_id) || taskId,
      elapsed_ms: numberOf(elapsed_ms ?? Date.now() - startedAt),
    };
  }
  throw new Error(`等待结果超时（>${DEFAULT_TIMEOUT_MS / 1000}s），任务 ID：${taskId}`);
}

function withoutLogin(error: Error): never {
  const message = hideLogin(error.message);
  throw error instanceof TaskEnded ? new TaskEnded(message) : new Error(message);
}

/** `noteTask` learns under which id the cloud has taken the picture, and at whose cost. */
export async function segmentLocalFileViaCloud(
  localPath: string,
  noteTask: (cloudTaskId: string, accountId: number) => Promise<void>,
): Promise<MattingCallResult> {
  if ((await requireContent(localPath)) > MAX_FILE_SIZE) throw new Error('文件超过 40MB 限制');
  const token = getCloudToken();
  if (!token) throw new Error('未登录云端');
  const accountId = getCloudAccountId();
  const startedAt = Date.now();
  return submit(localPath)
    .then(async (taskId) => {
      await noteTask(taskId, accountId).catch((error) => console.error('[Matting] A task was not noted:', error));
      return waitForResult({ taskId, startedAt, token, accountId });
    })
    .catch(withoutLogin);
}

/** For a picture that an earlier run of the application has sent */
export function awaitCloudResult(taskId: string): Promise<MattingCallResult> {
  const login = { token: getCloudToken() ?? '', accountId: getCloudAccountId() };
  return waitForResult({ taskId, startedAt: Date.now(), ...login }).catch(withoutLogin);
}

/** Null whenever it cannot be read: that holds nobody back. */
export async function fetchQuota(): Promise<MattingCloudQuota | null> {
  return (await query('quota', '云端抠图配额 401').catch(() => null)) as MattingCloudQuota | null;
}
