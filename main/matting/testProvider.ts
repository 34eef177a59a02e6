/*
 * Makes one matting call with a stored provider's credentials and writes the outcome back to that
 * provider. A failed call becomes a value instead of a rejection, so success and failure both pass
 * through the update behind the gate before the caller sees them.
 */
import type { MattingCallResult, MattingTestResult } from '#common/records/matting';
import { requireCustomMattingProvider } from '#main/cloud/cloudAccount';
import { writeBehindGate } from '#main/core/gate';
import { segmentLocalFile } from './ownAccountClient';
import { resolveCredentials, updateTestResult } from './providers';

async function callOnce(providerId: string, imagePath: string): Promise<MattingCallResult> {
  requireCustomMattingProvider();
  const credentials = resolveCredentials(providerId);
  if (!credentials) throw new Error('Provider 不存在');
  return segmentLocalFile(imagePath, credentials);
}

/** One real, paid call. The account keeps its outcome; there is no task, and nothing is downloaded. */
export async function testProvider(providerId: string, imagePath: string): Promise<MattingTestResult> {
  // callOnce is async, so what it throws before the call, as for an unknown provider, also lands
  // in the second handler.
  const test = await callOnce(providerId, imagePath).then(
    (result): MattingTestResult => ({ ok: true, result }),
    (error: Error): MattingTestResult => ({ ok: false, error: error.message }),
  );
  const message = test.ok ? `req=${test.result.request_id} 耗时 ${test.result.elapsed_ms}ms` : test.error;
  await writeBehindGate(() => updateTestResult(providerId, test.ok ? 'success' : 'failed', message));
  return test;
}
