// Pictures from DuoMi, which knows one model, always answers with a task and takes its key without a scheme.

import { isRecord } from '#common/loose';
import { type ModelProvider, normalizeApiBase } from '#common/modelProvider';
import { resolveSizeToPixels } from '#common/pictures/imageSize';
import { sendableKey } from '#main/core/http';
import { readSubmission } from '../transport/answers';
import { quoteService } from '../transport/errorTexts';
import { findSecrets } from '../transport/masking';
import type { Answer } from '../transport/parseAnswer';
import { pollAsyncTask } from '../transport/polling';
import { postRequest } from '../transport/requests';
import { type ImageRequest, withSnapshot } from '../transport/snapshot';
import type { Timing } from '../transport/timing';
import { type ImageApiResult, type ImageOrder, type NoteTask, readResults } from './order';
import { applyProviderPatches, patchesOf } from './patches';
import { prepareUploads, toDataUrl } from './references';

/**
 * Submits an order as a task and polls until the pictures are there. callDuoMiImageAPI posts the
 * body, reads the task id and hands it to noteTask before pollDuoMiTask starts to ask. The latter
 * needs no more than provider, id and timing, so it can also take up a task that was submitted
 * earlier. parseStatus decides on each state: pictures, an error, or undefined to go on waiting.
 */
const MODEL = 'gpt-image-2';
const FAILED_STATES: unknown[] = ['failed', 'error', 'cancelled'];
/**
 * Counts failures in a row: eleven are borne, and the twelfth ends the task.
 */
const MOST_FAILED_POLLS = 12;

export async function callDuoMiImageAPI(
  provider: ModelProvider,
  order: ImageOrder,
  noteTask: NoteTask,
): Promise<ImageApiResult[]> {
  const { timing } = order;
  // Comes before the body is built, so a key that cannot be sent stops the order before a
  // reference is read.
  const { base, login, secrets } = accessTo(provider);
  const request: ImageRequest = {
    channel: 'duomi',
    url: `${base}/images/generations?async=true`,
    headers: { 'Content-Type': 'application/json', ...login },
    body: await buildBody(provider, order),
    secrets,
  };
  return withSnapshot(request, async () => {
    const response = await postRequest(request, {
      timeoutMs: timing.submitMs,
      errorPrefix: '多米 API 提交失败',
      timing,
    });
    const taskId = readTaskId(await readSubmission(response, '多米 API ', secrets), secrets);
    console.log('[ImageGen] DuoMi task submitted:', taskId);
    // Awaited, so that polling starts once the id is noted. If noting fails, the order ends with
    // that error.
    await noteTask(taskId);
    return pollDuoMiTask(provider, taskId, timing);
  });
}

export function pollDuoMiTask(provider: ModelProvider, taskId: string, timing: Timing): Promise<ImageApiResult[]> {
  const { base, login, secrets } = accessTo(provider);
  return pollAsyncTask({
    statusUrl: `${base}/tasks/${encodeURIComponent(taskId)}`,
    taskId,
    errorPrefix: '多米 API',
    secrets,
    timing,
    headers: () => login,
    maxConsecutiveTransientFailures: MOST_FAILED_POLLS,
    stateField: 'state',
    parseStatus: (record) => parseStatus(record, taskId, secrets),
  });
}

function accessTo(provider: ModelProvider) {
  const login = { Authorization: sendableKey(provider.api_key) };
  const secrets = findSecrets([login, Object.fromEntries(patchesOf(provider))]);
  return { base: normalizeApiBase(provider.api_base), login, secrets };
}

async function buildBody(provider: ModelProvider, order: ImageOrder): Promise<Record<string, unknown>> {
  const { modelId, prompt, tierId } = order;
  if (modelId !== MODEL) console.warn(`[ImageGen] DuoMi has only ${MODEL}, which is sent instead of ${modelId}`);
  // Worked out for MODEL, whatever model was ordered. A size that yields no pixels, such as 9:1,
  // is sent as 'auto', where beginRequest would throw.
  const size = resolveSizeToPixels(order.size, { modelId: MODEL, tierId }) ?? 'auto';
  // The body has no field for a mask, so none is decoded or fitted. The copy still holds the same
  // refImages array, by which prepared references are shared.
  const withoutMask = { ...order, mask: undefined };
  const { references } = await prepareUploads(withoutMask, { fallbackType: 'image/png', sideBySide: true });
  const image = references.map(toDataUrl);
  const body = { model: MODEL, prompt, size, ...(image.length > 0 && { image }) };
  applyProviderPatches(body, provider);
  // Keeps whole pictures out of the log: the start shows the type, and the length the size.
  const images = image.map((each) => ({ start: each.slice(0, 64), length: each.length }));
  // Read back from the body, as a patch may have replaced model or size. Other patched fields
  // appear by name alone.
  const summary = {
    model: body.model,
    size: body.size,
    promptLength: prompt.length,
    images,
    fields: Object.keys(body),
  };
  console.log('[ImageGen] DuoMi submit body summary:', JSON.stringify(summary));
  return body;
}

function readTaskId(answer: Answer, secrets: string[]): string {
  // A number becomes text; an id of 0 or an empty one counts as missing.
  if (answer.id) return String(answer.id);
  // The replacer sees every depth, so a picture nested in the answer does not end up in the error
  // message.
  const said = JSON.stringify(answer, (name, value) => (name === 'b64_json' ? '…' : value));
  throw new Error(`多米 API 响应缺少 task id：${quoteService(said, secrets)}`);
}

function parseStatus(
  { state, data, message }: Answer,
  taskId: string,
  secrets: string[],
): ImageApiResult[] | undefined {
  const details: Answer = isRecord(data) ? data : {};
  if (FAILED_STATES.includes(state)) {
    const reason = quoteService(details.description || message || '任务执行失败', secrets);
    throw new Error(`多米 API 任务失败（state=${state}, task_id=${taskId}）：${reason}`);
  }
  // Any state not known as failed or succeeded means waiting, so a new name for "running" does no
  // harm.
  if (state !== 'succeeded') return undefined;
  // Entries with neither picture nor address are dropped: [{}, { url }] gives one result.
  const results = readResults(details.images).flatMap(({ picture, url }) => (picture || url ? [{ picture, url }] : []));
  if (!results.length) throw new Error(`多米 API 任务声明成功但未返回图片 URL（task_id=${taskId}）`);
  return results;
}
