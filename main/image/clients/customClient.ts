// Pictures from an OpenAI-compatible service of the user.
import { isRecord } from '#common/loose';
import { type ModelProvider, normalizeApiBase } from '#common/modelProvider';
import { writeBehindGate } from '#main/core/gate';
import { bearerHeader } from '#main/core/http';
import { recordUsage } from '#main/records/usage';
import { readSubmission } from '../transport/answers';
import { findSecrets } from '../transport/masking';
import { postRequest, ServiceRefusal } from '../transport/requests';
import { type ImageRequest, withSnapshot } from '../transport/snapshot';
import { clearWhiteOfMask } from './masks';
import {
  beginRequest,
  IMAGE_API_ERROR,
  type ImageApiResult,
  type ImageOrder,
  isGptImageModel,
  requireResults,
} from './order';
import { applyProviderPatches, patchesOf, setBodyField } from './patches';
import { prepareUploads } from './references';

export async function callCustomImageAPI(provider: ModelProvider, order: ImageOrder): Promise<ImageApiResult[]> {
  const request = await buildRequest(provider, order);
  return send(request, provider.id, order).catch((error) => {
    const { body } = request;
    if (!(body instanceof FormData) || !isRepeatRefused(error)) throw error;
    return send({ ...request, body: listImages(body) }, provider.id, order);
  });
}

function send(request: ImageRequest, providerId: string, { modelId, timing }: ImageOrder): Promise<ImageApiResult[]> {
  return withSnapshot(request, async () => {
    const response = await postRequest(request, {
      timeoutMs: timing.answerMs,
      errorPrefix: IMAGE_API_ERROR,
      timing,
    });
    const { usage, data } = await readSubmission(response, 'Image API ', request.secrets);
    if (isRecord(usage)) await noteUsage(providerId, modelId, usage);
    return requireResults(data, request.secrets);
  });
}

/** Some services take several pictures only as one field repeated, and others only as a list. */
function isRepeatRefused({ cause }: Error): boolean {
  return cause instanceof ServiceRefusal && cause.status === 400 && /Duplicate parameter: 'image'/.test(cause.message);
}

function listImages(form: FormData): FormData {
  const listed = new FormData();
  for (const [name, part] of form) listed.append(name === 'image' ? 'image[]' : name, part as Blob);
  return listed;
}

async function buildRequest(provider: ModelProvider, order: ImageOrder): Promise<ImageRequest> {
  const { path, fields } = beginRequest('custom', order);
  const body = order.refImages.length ? await buildForm(fields, order) : fields;
  applyProviderPatches(body, provider);
  if (isGptImageModel(order.modelId)) {
    if (body instanceof FormData) body.delete('response_format');
    else delete body.response_format;
  }
  const headers = bearerHeader(provider.api_key);
  if (!(body instanceof FormData)) headers['Content-Type'] = 'application/json';
  const secrets = findSecrets([headers, Object.fromEntries(patchesOf(provider))]);
  return { channel: 'custom', url: normalizeApiBase(provider.api_base) + path, headers, body, secrets };
}

async function buildForm(fields: Record<string, unknown>, order: ImageOrder): Promise<FormData> {
  const { references, mask } = await prepareUploads(order, { fallbackType: 'image/png' });
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) setBodyField(form, name, value);
  for (const { buffer, mimeType } of references) {
    form.append('image', new Blob([buffer], { type: mimeType }), mimeType.includes('png') ? 'ref.png' : 'ref.jpg');
  }
  if (mask) {
    const fitting = isGptImageModel(order.modelId) ? await clearWhiteOfMask(mask) : mask;
    form.append('mask', new Blob([fitting], { type: 'image/png' }), 'mask.png');
  }
  return form;
}

async function noteUsage(providerId: string, modelId: string, usage: Record<string, unknown>): Promise<void> {
  const tokens = (kind: string) => Number(usage[`${kind}_tokens`]) || 0;
  try {
    await writeBehindGate(() =>
      recordUsage(providerId, modelId, tokens('prompt'), tokens('completion'), tokens('total')),
    );
  } catch (error) {
    console.warn('[ImageGen] usage not recorded:', error); // the picture is paid for all the same
  }
}
