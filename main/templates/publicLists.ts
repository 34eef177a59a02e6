// What the cloud shows to everybody: asked without a login, and read with care.
import { listOf, parseRecord, textOf } from '#common/loose';
import { TEMPLATE_LIMITS } from '#common/records/creativeTemplate';
import { cloudUrl } from '#main/cloud/cloudLogin';
import { describeFetchError, sendRequest } from '#main/core/http';
import { isTimeLimit } from '#main/core/timeLimit';
import { isOutsidePicture } from './pictures';

export class PublicListError extends Error {
  constructor(
    readonly status: number,
    body: string,
  ) {
    super(`HTTP ${status}: ${body.slice(0, 200)}`);
  }
}

export async function getPublic(path: string, timeoutMs: number): Promise<Record<string, unknown>> {
  let status: number;
  let body: string;
  try {
    const response = await sendRequest(cloudUrl(`/public${path}`), { redirect: 'manual', timeoutMs });
    status = response.status;
    body = await response.text();
  } catch (cause) {
    throw new Error(isTimeLimit(cause) ? `Request timeout after ${timeoutMs}ms` : describeFetchError(cause), { cause });
  }
  if (status >= 400) throw new PublicListError(status, body);
  const answer = parseRecord(body);
  if (!answer) throw new Error('服务器返回了无效的响应'); // the login page of a hotel's network, for one
  return answer;
}

export function listQuery(query: { page: number; pageSize: number; categoryId?: number; search?: string }): string {
  const fields = new URLSearchParams({ page: String(query.page), per_page: String(query.pageSize) });
  if (query.categoryId) fields.set('category_id', String(query.categoryId));
  if (query.search) fields.set('search', query.search);
  return String(fields);
}

/** The whole address of a picture in an answer; empty when it leads nowhere, or to this computer's files. */
export function resolvePicture(value: unknown): string {
  const written = textOf(value);
  const origin = /^https?:\/\/[^/]+/i.exec(cloudUrl(''))?.[0] ?? '';
  const address = written.startsWith('/') ? origin + written : written;
  return isOutsidePicture(address) ? address : '';
}

export function resolvePictures(value: unknown): string[] {
  return listOf(value).map(resolvePicture).filter(Boolean).slice(0, TEMPLATE_LIMITS.pictures);
}
