// Pictures from the cloud's gateway, at once or as a task. A login that expires on the way is renewed.
import { isRecord } from '#common/loose';
import {
  getCloudAccountId,
  getCloudGatewayUrl,
  laterTokenOf,
  renewCloudToken,
  requireCloudToken,
} from '#main/cloud/cloudLogin';
import type { Response } from '#main/core/http';
import { readSubmission } from '../transport/answers';
import { quoteService } from '../transport/errorTexts';
import type { Answer } from '../transport/parseAnswer';
import { pollAsyncTask } from '../transport/polling';
import { postRequest, ServiceRefusal } from '../transport/requests';
import { type ImageRequest, withSnapshot } from '../transport/snapshot';
import type { Timing } from '../transport/timing';
import {
  beginRequest,
  IMAGE_API_ERROR,
  type ImageApiResult,
  type ImageOrder,
  type NoteTask,
  requireResults,
} from './order';
import { prepareUploads } from './references';

type Login = ReturnType<typeof takeLogin>;

export async function callCloudImageAPI(
  order: ImageOrder,
  noteTask: NoteTask,
  cloudModelId?: number,
): Promise<ImageApiResult[]> {
  const { timing } = order;
  const login = takeLogin();
  const request = await buildRequest(order, cloudModelId, login);
  return withSnapshot(request, async () => {
    const answer = await readSubmission(await submit(request, login, timing), '云端生图', login.secrets);
    if (!answer.task_id) return requireResults(answer.data, answer, login.secrets);
    const taskId = String(answer.task_id);
    console.log('[ImageGen] Cloud task submitted:', taskId);
    if (login.accountId) await noteTask(taskId, login.accountId); // otherwise nobody could tell whose it is
    return pollCloudTask(taskId, timing, login);
  });
}

export function pollCloudTask(taskId: string, timing: Timing, login = takeLogin()): Promise<ImageApiResult[]> {
  return pollAsyncTask({
    ...login,
    renewLogin: async (reason) => (await login.renewLogin(reason)) || login.takeNext(),
    statusUrl: `${getCloudGatewayUrl()}/images/status/${encodeURIComponent(taskId)}`,
    taskId,
    errorPrefix: IMAGE_API_ERROR,
    timing,
    stateField: 'status',
    parseStatus: (record) => parseStatus(record, login.secrets),
  });
}

/** The login of one call, with every token that it has used. */
function takeLogin() {
  let token = requireCloudToken();
  const secrets = [token];
  const accountId = getCloudAccountId();
  function take(next: string | null): boolean {
    if (!next) return false;
    token = next;
    secrets.push(next);
    return true;
  }
  return {
    secrets,
    accountId,
    headers: () => ({ Authorization: `Bearer ${token}` }),
    renewLogin: async (reason: string) => take(await renewCloudToken(token, reason)),
    /** The task is paid for: its account may have signed in again meanwhile. */
    takeNext: () => take(laterTokenOf(accountId, token)),
  };
}

async function buildRequest(order: ImageOrder, cloudModelId: number | undefined, login: Login): Promise<ImageRequest> {
  const { path, fields } = beginRequest('cloud', order);
  const { references, mask } = await prepareUploads(order, { fallbackType: 'image/jpeg', sideBySide: true });
  return {
    channel: 'cloud',
    url: getCloudGatewayUrl() + path,
    headers: { 'Content-Type': 'application/json', ...login.headers() },
    body: {
      ...fields,
      cloud_model_id: cloudModelId,
      images: references.length ? references.map(({ buffer }) => buffer.toString('base64')) : undefined,
      mask: mask?.toString('base64'),
    },
    secrets: login.secrets,
  };
}

async function submit(request: ImageRequest, login: Login, timing: Timing): Promise<Response> {
  const attempts = { timeoutMs: timing.answerMs, errorPrefix: IMAGE_API_ERROR, timing };
  try {
    return await postRequest(request, attempts);
  } catch (error) {
    const hasExpired = error instanceof ServiceRefusal && error.status === 401;
    if (!hasExpired || !(await login.renewLogin(error.message))) throw error;
    return postRequest({ ...request, headers: { ...request.headers, ...login.headers() } }, attempts);
  }
}

function parseStatus(answer: Answer, secrets: string[]): ImageApiResult[] | undefined {
  const { status, result, data, error } = answer;
  if (status === 'failed') throw new Error(quoteService(error || 'Image generation failed', secrets));
  if (status !== 'completed') return undefined;
  return requireResults((isRecord(result) && result.data) || data, isRecord(result) ? result : answer, secrets);
}
