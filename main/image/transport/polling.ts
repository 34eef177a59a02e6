// Asks a service about a task until that task has ended.
import { messageOf } from '#common/errors';
import type { Response } from '#main/core/http';
import { TaskEnded } from '#main/core/lastingTasks';
import { readAnswer } from './answers';
import { quoteService, readResponseError } from './errorTexts';
import type { Answer } from './parseAnswer';
import { fetchWithTimeout, ServiceRefusal } from './requests';
import type { Timing } from './timing';

interface AsyncTaskPollConfig<Result> {
  statusUrl: string;
  taskId: string;
  errorPrefix: string;
  secrets: string[];
  timing: Timing;
  /** Asked before each request, since a login may have been renewed. */
  headers(): Record<string, string>;
  /** After a 401: whether there is a new login to go on with. Rejects when a later renewal may still succeed. */
  renewLogin?(reason: string): Promise<boolean>;
  /** Counts only what the service has answered: without a network the task goes on. */
  maxConsecutiveTransientFailures?: number;
  /** The field that holds the task's state, for the message of a time-out. */
  stateField: string;
  /** The result; nothing while the task runs. Throws when it has failed. */
  parseStatus(record: Answer): Result | undefined;
}

/** Neither a record nor a failure after a renewed login. */
type Cycle = { record?: Answer; failure?: string; isUnanswered?: boolean };

export async function pollAsyncTask<Result>(config: AsyncTaskPollConfig<Result>): Promise<Result> {
  const { taskId, errorPrefix, timing, maxConsecutiveTransientFailures = Infinity } = config;
  let waitedMs = 0;
  let failures = 0;
  let lastStatus = '';
  let lastError = '';
  while (waitedMs < timing.maxWaitMs) {
    await timing.pause(timing.pollIntervalMs);
    const asked = timing.now();
    const { record, failure, isUnanswered } = await askOnce(config);
    // What a pause or a request took beyond its time, the computer has slept.
    waitedMs += timing.pollIntervalMs + Math.min(timing.now() - asked, timing.pollTimeoutMs);
    if (failure) {
      lastError = `, last_error=${failure}`;
      if (!isUnanswered) failures++;
      if (failures >= maxConsecutiveTransientFailures) {
        throw new Error(`${errorPrefix} 持续不可用（连续 ${failures} 次轮询失败，task_id=${taskId}）：${failure}`);
      }
      console.warn(`[ImageGen] ${errorPrefix} poll transient:`, failure);
    }
    if (!record) continue;
    failures = 0;
    const state = record[config.stateField];
    if (state) lastStatus = `, last_status=${quoteService(state, config.secrets)}`;
    const result = readResult(record, config);
    if (result) return result;
  }
  const waited = `>${timing.maxWaitMs / 1000}s 未完成`;
  throw new Error(`${errorPrefix} 任务超时（${waited}，task_id=${taskId}${lastStatus}${lastError}）`);
}

function readResult<Result>(record: Answer, { parseStatus }: AsyncTaskPollConfig<Result>): Result | undefined {
  try {
    return parseStatus(record);
  } catch (error) {
    throw new TaskEnded(messageOf(error), { cause: error });
  }
}

/** Throws for an answer that no later one will mend. */
async function askOnce(config: AsyncTaskPollConfig<unknown>): Promise<Cycle> {
  const { statusUrl, taskId, errorPrefix, secrets, timing } = config;
  let response: Response;
  try {
    response = await fetchWithTimeout(statusUrl, { headers: config.headers() }, timing.pollTimeoutMs);
    if (response.ok) return { record: await readAnswer(response) };
  } catch (error) {
    if (error instanceof SyntaxError) return { failure: '响应解析失败' };
    return { failure: messageOf(error), isUnanswered: true };
  }
  const { status } = response;
  const text = await readResponseError(response, secrets);
  if (status === 404) throw new TaskEnded(`${errorPrefix} 404: 任务不存在或已过期 (task_id=${taskId})`);
  if (status !== 401 && status !== 403) return { failure: text };
  const refusal = new ServiceRefusal(errorPrefix, status, text);
  try {
    if (status === 401 && (await config.renewLogin?.(refusal.message))) return {};
  } catch (error) {
    return { failure: messageOf(error) };
  }
  throw refusal;
}
