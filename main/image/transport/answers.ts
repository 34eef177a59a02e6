// Reads the JSON answers of image services. One that holds a large picture would stop the back end for half a second.
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { Response } from '#main/core/http';
import { workerFile } from '#main/core/installation/application';
import { quoteService } from './errorTexts';
import { type Answer, parseAnswer } from './parseAnswer';
import { LOST_ANSWER } from './requests';

const BYTES_WORTH_A_THREAD = 2 ** 20;

export async function readAnswer(response: Response): Promise<Answer> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  let thread: Worker | undefined;
  let parsed: Promise<Answer[]> | undefined;
  try {
    for await (const chunk of response.body ?? []) {
      chunks.push(chunk);
      length += chunk.length;
      if (length < BYTES_WORTH_A_THREAD) continue;
      if (!thread) {
        thread = new Worker(workerFile('imageAnswer'));
        parsed = once(thread, 'message');
        parsed.catch(() => {}); // it may fail before the body has ended
      }
      for (const each of chunks.splice(0)) thread.postMessage(each);
    }
    thread?.postMessage(null);
    return (await parsed)?.[0] ?? parseAnswer(chunks).answer;
  } finally {
    void thread?.terminate();
  }
}

/** The answer to a submitted request; `service` begins the message of a failure. */
export async function readSubmission(response: Response, service: string, secrets: string[]): Promise<Answer> {
  try {
    return await readAnswer(response);
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw new Error(LOST_ANSWER, { cause: error }); // it broke off
    throw new Error(`${service}响应解析失败：${quoteService(error.message, secrets)}`);
  }
}
