// Cuts a picture out with the user's own account at the vendor.
import { readFile } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { extensionOf } from '#common/paths';
import { MATTING_EXTENSIONS, type MattingCallResult } from '#common/records/matting';
import { MAX_FILE_SIZE, redrawForSending, requireContent } from './sourceFile';
import { connectVendor, type MattingCredentials, type Vendor } from './vendor';
import { isRefusal, normalizeError, readJobAnswer, readSegmentAnswer } from './vendorAnswers';

/**
 * With the limit below, a job is asked about at most 45 times, fewer when the answers themselves
 * take long.
 */
const ASYNC_POLL_INTERVAL_MS = 2000;
const ASYNC_TIMEOUT_MS = 90_000;

/**
 * Exactly 40MB still passes. One byte more is refused, though the message then rounds its size to
 * 40.00MB.
 */
async function checkFile(path: string) {
  const size = await requireContent(path);
  if (size > MAX_FILE_SIZE) throw new Error(`文件超过 40MB 限制（当前 ${(size / 1024 / 1024).toFixed(2)}MB）`);
  const extension = extensionOf(path);
  if (!MATTING_EXTENSIONS.includes(extension)) {
    throw new Error(`不支持的格式 .${extension}（仅支持 ${MATTING_EXTENSIONS.join('/')}）`);
  }
}

/**
 * Returns never, so as a catch handler it adds nothing to the type of the awaited answer.
 */
function inVendorsWords(raised: unknown): never {
  throw normalizeError(raised);
}

async function waitForAsyncResult(vendor: Vendor, jobId: string): Promise<string> {
  const deadline = Date.now() + ASYNC_TIMEOUT_MS;
  while (Date.now() < deadline) {
    // The pause comes first, as a job just handed in is hardly done.
    await pause(ASYNC_POLL_INTERVAL_MS);
    // What the vendor has not refused itself is asked again: the picture is paid for.
    const answer = await vendor.getJobResult(jobId).catch((raised) => isRefusal(raised) && inVendorsWords(raised));
    // After a swallowed error the answer is false, which has to read as not finished yet, like a
    // job still in the queue. A job that failed throws here and ends the waiting.
    const imageUrl = readJobAnswer(answer, jobId);
    if (imageUrl) return imageUrl;
  }
  throw new Error(`阿里抠图异步任务查询超时 (job=${jobId})`);
}

export async function segmentLocalFile(localPath: string, credentials: MattingCredentials): Promise<MattingCallResult> {
  // File and keys are checked before the vendor is connected, so a picture that cannot be sent
  // costs no call.
  await checkFile(localPath);
  if (!credentials.access_key_id || !credentials.access_key_secret) throw new Error('Access Key 未配置');
  const vendor = await connectVendor(credentials);
  // Starts after connecting: elapsed_ms covers preparing the picture, sending it and waiting for a
  // job.
  const startedAt = Date.now();
  const image = Readable.from([(await redrawForSending(localPath)) ?? (await readFile(localPath))]);
  const { imageUrl, requestId } = readSegmentAnswer(await vendor.segment(image).catch(inVendorsWords));
  // Without an address the vendor has made a job of it, and the request id is the job's id.
  const image_url = imageUrl || (await waitForAsyncResult(vendor, requestId));
  return { image_url, request_id: requestId, elapsed_ms: Date.now() - startedAt };
}
