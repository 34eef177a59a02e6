// The order to an OpenAI-compatible service: as it is sent at first, and as a service wants it that has turned it down.
import { type ModelProvider, normalizeApiBase } from '#common/modelProvider';
import { enlargePixels } from '#common/pictures/imageSize';
import { bearerHeader } from '#main/core/http';
import { findSecrets } from '../transport/masking';
import type { ServiceRefusal } from '../transport/requests';
import type { ImageRequest } from '../transport/snapshot';
import { clearWhiteOfMask } from './masks';
import { beginRequest, type ImageOrder, isGptImageModel } from './order';
import { applyProviderPatches, patchesOf, setBodyField } from './patches';
import { prepareUploads, toDataUrl } from './references';

/**
 * Builds the request for an order, and another one once a service has turned it down. The fields
 * from beginRequest stay a JSON body, or become a form where there are references; finishRequest
 * then lays the user's patches over either and adds address, headers and secrets. The functions in
 * CHANGES judge a refusal by its status or message. Two of them start from the request just
 * refused, while sendReferencesAsJson builds anew from the order.
 */
type Fields = Record<string, unknown>;

export async function buildRequest(provider: ModelProvider, order: ImageOrder): Promise<ImageRequest> {
  const { path, fields } = beginRequest('custom', order);
  return finishRequest(provider, order, path, order.refImages.length ? await buildForm(fields, order) : fields);
}

function finishRequest(provider: ModelProvider, order: ImageOrder, path: string, body: Fields | FormData) {
  applyProviderPatches(body, provider);
  // Has to follow the patches: a response_format that the user has set must go as well.
  if (isGptImageModel(order.modelId)) {
    if (body instanceof FormData) body.delete('response_format');
    else delete body.response_format;
  }
  const headers = bearerHeader(provider.api_key);
  // The type of a form must name the boundary between its parts, which is not known here.
  if (!(body instanceof FormData)) headers['Content-Type'] = 'application/json';
  const secrets = findSecrets([headers, Object.fromEntries(patchesOf(provider))]);
  return { channel: 'custom' as const, url: normalizeApiBase(provider.api_base) + path, headers, body, secrets };
}

async function buildForm(fields: Fields, order: ImageOrder): Promise<FormData> {
  const { references, mask } = await prepareUploads(order, { fallbackType: 'image/png' });
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) setBodyField(form, name, value);
  for (const { buffer, mimeType } of references) {
    // append keeps one part for each reference, where set would leave just the last.
    form.append('image', new Blob([buffer], { type: mimeType }), mimeType.includes('png') ? 'ref.png' : 'ref.jpg');
  }
  if (mask) {
    const fitting = isGptImageModel(order.modelId) ? await clearWhiteOfMask(mask) : mask;
    form.append('mask', new Blob([fitting], { type: 'image/png' }), 'mask.png');
  }
  return form;
}

/**
 * `request` may already carry an earlier change, while `order` is still as the caller gave it.
 */
interface Refused {
  provider: ModelProvider;
  order: ImageOrder;
  request: ImageRequest;
  refusal: ServiceRefusal;
}

/**
 * Where a refusal is not its case, a change must return undefined itself and not a promise of it:
 * the caller tests the result before awaiting it, and would count the change as used.
 */
type Change = (refused: Refused) => ImageRequest | Promise<ImageRequest> | undefined;

/** Each answers the changed order where the refusal asks for it, and is used once. */
export const CHANGES: Change[] = [listImages, sendReferencesAsJson, enlarge];

/** Some services take several pictures only as one field repeated, and others only as a list. */
function listImages({ request, refusal }: Refused): ImageRequest | undefined {
  const isRepeatRefused = refusal.status === 400 && /Duplicate parameter: 'image'/.test(refusal.message);
  if (!isRepeatRefused || !(request.body instanceof FormData)) return undefined;
  const listed = new FormData();
  // Text parts such as the model pass through here too; the cast concerns the types alone.
  for (const [name, part] of request.body) listed.append(name === 'image' ? 'image[]' : name, part as Blob);
  return { ...request, body: listed };
}

/** Any other model would draw, and charge for, a picture that has nothing to do with the references. */
function sendReferencesAsJson({ provider, order, refusal }: Refused): Promise<ImageRequest> | undefined {
  const { modelId, refImages, mask } = order;
  // The JSON body built below has no place for a mask, so an order with one keeps its 404.
  if (refusal.status !== 404 || !refImages.length || mask || !/seedream/i.test(modelId)) return undefined;
  return prepareUploads(order, { fallbackType: 'image/png' }).then(({ references }) => {
    // Without references beginRequest picks /images/generations, which is why the list is emptied
    // here, after prepareUploads has read it.
    const { path, fields } = beginRequest('custom', { ...order, refImages: [] });
    const images = references.map(toDataUrl);
    return finishRequest(provider, order, path, { ...fields, image: images.length > 1 ? images : images[0] });
  });
}

function enlarge({ request, refusal }: Refused): ImageRequest | undefined {
  const { body } = request;
  // Read from the body and not from the order, because a patch may have set another size.
  const sent = String(body instanceof FormData ? body.get('size') : body.size);
  // "at least 3686400 pixels" gives 3686400. Without a match this is NaN, and the change does not
  // apply.
  const least = Number(/at least (\d+) pixels/.exec(refusal.message)?.[1]);
  const size = least && enlargePixels(sent, least);
  if (!size) return undefined;
  // Changes the body in place, so parts that listImages has renamed stay renamed.
  setBodyField(body, 'size', size);
  return request;
}
