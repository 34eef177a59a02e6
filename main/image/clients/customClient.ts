// Pictures from an OpenAI-compatible service of the user.
import { isRecord } from '#common/loose';
import type { ModelProvider } from '#common/modelProvider';
import { causeOf } from '#main/core/abort';
import { writeBehindGate } from '#main/core/gate';
import { recordUsage } from '#main/records/usage';
import { readSubmission } from '../transport/answers';
import { postRequest, ServiceRefusal } from '../transport/requests';
import { type ImageRequest, withSnapshot } from '../transport/snapshot';
import { buildRequest, CHANGES } from './customRequest';
import { IMAGE_API_ERROR, type ImageApiResult, type ImageOrder, requireResults } from './order';

/**
 * Sends an order and, when the service refuses it, sends it again in another shape for as long as
 * a change from CHANGES fits the refusal. buildRequest makes the first request, send turns an
 * accepted one into results and notes its usage, and changeOf looks behind the error for the
 * refusal. A change leaves the set once it has been used, so the loop must end, with results or
 * with the last error.
 */
export async function callCustomImageAPI(provider: ModelProvider, order: ImageOrder): Promise<ImageApiResult[]> {
  const unused = new Set(CHANGES);
  let request = await buildRequest(provider, order);
  for (;;) {
    try {
      return await send(request, provider.id, order);
    } catch (error) {
      const changed = changeOf(error);
      if (!changed) throw error;
      // Stands outside the try, so an error while the new request is prepared ends the order.
      request = await changed;
    }
  }

  function changeOf(error: unknown) {
    const refusal = causeOf(error);
    if (!(refusal instanceof ServiceRefusal)) return undefined;
    for (const change of unused) {
      const changed = change({ provider, order, request, refusal });
      // A change that does not fit this refusal stays in the set and may answer a later one.
      if (changed && unused.delete(change)) return changed;
    }
    return undefined;
  }
}

function send(request: ImageRequest, providerId: string, { modelId, timing }: ImageOrder): Promise<ImageApiResult[]> {
  return withSnapshot(request, async () => {
    const response = await postRequest(request, {
      timeoutMs: timing.answerMs,
      errorPrefix: IMAGE_API_ERROR,
      timing,
    });
    const answer = await readSubmission(response, 'Image API ', request.secrets);
    // Comes before requireResults, which may throw: usage counts even where no picture came.
    if (isRecord(answer.usage)) await noteUsage(providerId, modelId, answer.usage);
    return requireResults(answer.data, answer, request.secrets);
  });
}

async function noteUsage(providerId: string, modelId: string, usage: Record<string, unknown>): Promise<void> {
  // The first count that is neither missing nor 0 wins: { prompt_tokens: 0, input_tokens: 12 }
  // gives 12. Without one, or with text that is no number, it is 0.
  const tokens = (...kinds: string[]) => Number(kinds.map((kind) => usage[`${kind}_tokens`]).find(Boolean)) || 0;
  try {
    await writeBehindGate(() =>
      recordUsage(providerId, modelId, tokens('prompt', 'input'), tokens('completion', 'output'), tokens('total')),
    );
  } catch (error) {
    console.warn('[ImageGen] usage not recorded:', error); // the picture is paid for all the same
  }
}
