// Reading what the vendor answers. It spells its fields in several ways, and may answer with a job instead of a picture.
import { membersOf, textOf } from '#common/loose';

const URL_FIELDS = ['imageURL', 'imageUrl', 'ImageUrl', 'ImageURL', 'image_url'];
const SUCCEEDED = ['PROCESS_SUCCESS', 'SUCCESS', 'SUCCEEDED', 'COMPLETED'];

function pickImageUrl(data: unknown): string {
  return URL_FIELDS.map((field) => textOf(membersOf(data)[field])).find(Boolean) ?? '';
}

function pickImageUrlFromAsyncResult(result: string): string {
  const firstAddress = /https?:\/\/[^\s"\\]+/.exec(result)?.[0] ?? '';
  try {
    return pickImageUrl(JSON.parse(result)) || firstAddress;
  } catch {
    return firstAddress;
  }
}

/** Without an address the picture is still being made, by a job whose id is the request's. */
export function readSegmentAnswer(body: unknown): { imageUrl: string; requestId: string } {
  const { data, ...answer } = membersOf(body);
  const [requestId, message] = [textOf(answer.requestId), textOf(answer.message)];
  const imageUrl = pickImageUrl(data);
  const isAsyncSubmitted = requestId && /GetAsyncJobResult|异步调用|jobId/.test(message);
  if (imageUrl || isAsyncSubmitted) return { imageUrl, requestId };
  if (data) throw new Error(`阿里抠图返回 data.imageURL 为空 (req=${requestId})`);
  throw new Error(`阿里抠图失败 [${textOf(answer.code)}] ${message || '上游返回空 data'} (req=${requestId})`);
}

/** The picture's address, whatever the status says; empty while the job goes on. */
export function readJobAnswer(body: unknown, jobId: string): string {
  const job = membersOf(membersOf(body).data);
  const imageUrl = pickImageUrlFromAsyncResult(textOf(job.result));
  if (imageUrl) return imageUrl;
  const status = textOf(job.status).toUpperCase();
  if (SUCCEEDED.includes(status)) throw new Error(`阿里抠图异步任务成功但结果为空 (job=${jobId})`);
  if (!/FAIL|ERROR|TIMEOUT/.test(status)) return '';
  const reason = textOf(job.errorMessage) || '异步任务失败';
  throw new Error(`阿里抠图异步任务失败 [${textOf(job.errorCode)}] ${reason} (job=${jobId})`);
}

/** Whether the vendor has answered, and no failure of the network was raised. */
export function isRefusal(raised: unknown): boolean {
  const data = membersOf(membersOf(raised).data);
  return Boolean(data.Code || data.code);
}

/** The vendor's own words, and nothing else of what the library has raised. */
export function normalizeError(raised: unknown): Error {
  const data = membersOf(membersOf(raised).data);
  const message = textOf(data.Message || data.message);
  const code = textOf(data.Code || data.code);
  if (message) return new Error(code ? `${message} [${code}]` : message);
  return new Error(textOf(membersOf(raised).message) || 'Unknown SDK error');
}
