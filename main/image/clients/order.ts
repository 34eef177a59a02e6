// What every client is asked for and answers, and the rules that they share.

import { isRecord, listOf, membersOf } from '#common/loose';
import { isDataUrl } from '#common/pictures/imageData';
import { resolveSizeToPixels } from '#common/pictures/imageSize';
import type { PictureData } from '../pictureData';
import { innerMessage, quoteService } from '../transport/errorTexts';
import { sanitize } from '../transport/masking';
import type { Answer } from '../transport/parseAnswer';
import type { Timing } from '../transport/timing';

/** The order for one picture. */
export interface ImageOrder {
  /** Without a provider's name, once it reaches a client. */
  modelId: string;
  prompt: string;
  size: string;
  tierId?: string;
  quality: string;
  refImages: string[];
  mask?: string;
  timing: Timing;
}

/**
 * Told as soon as a service has taken the order as a task: by that id the picture is found again. `accountId` is the
 * cloud's account that pays for it.
 */
export type NoteTask = (taskId: string, accountId?: number) => Promise<void>;

export interface ImageApiResult {
  /** What the service sent as `b64_json`. */
  picture?: PictureData;
  /** The text that it sent there instead of one. */
  refusal?: string;
  url?: string;
  revised_prompt?: string;
}

/** The pages' error map knows it. */
export const IMAGE_API_ERROR = 'Image API error';

/** These models refuse the field `response_format`. */
export function isGptImageModel(modelId: string): boolean {
  return /^(gpt-image(-|$)|chatgpt-image-latest$)/i.test(modelId);
}

function resolvePixels({ size, modelId, tierId }: ImageOrder): string {
  const pixels = resolveSizeToPixels(size, { modelId, tierId });
  if (!pixels) throw new Error(`尺寸格式非法：${size}`);
  return pixels;
}

/** The endpoint of the OpenAI-compatible interface, which the cloud speaks too, and the fields that come first. */
export function beginRequest(channel: string, order: ImageOrder): { path: string; fields: Record<string, unknown> } {
  const { modelId: model, prompt, size, tierId, quality, refImages, mask } = order;
  const path = refImages.length ? '/images/edits' : '/images/generations';
  const pixels = resolvePixels(order);
  const summary = { channel, path, model, size, tierId, pixels, references: refImages.length, hasMask: Boolean(mask) };
  console.log('[ImageGen] request', JSON.stringify(summary));
  const format = isGptImageModel(model) ? {} : { response_format: 'b64_json' };
  return { path, fields: { model, prompt, n: 1, size: pixels, quality, ...format } };
}

/** The entries of an answer's list of pictures; none where it is no list. */
export function readResults(entries: unknown): ImageApiResult[] {
  const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
  return listOf(entries).map((entry) => {
    const { b64_json, url, revised_prompt } = membersOf(entry);
    const address = text(url);
    const isAddress = address !== undefined && !isDataUrl(address);
    const sent = isAddress ? [b64_json] : [b64_json, url]; // some put the whole picture where its address belongs
    return {
      picture: sent.find(isRecord) as PictureData | undefined,
      refusal: sent.map(text).find(Boolean),
      url: isAddress ? address : undefined,
      revised_prompt: text(revised_prompt),
    };
  });
}

/** `answer` may say why there are none: some services refuse with a success. */
export function requireResults(entries: unknown, answer: Answer, secrets: string[]): ImageApiResult[] {
  const results = readResults(entries);
  const [first] = results;
  if (!first) {
    const said = innerMessage(answer);
    throw new Error(`No image data in response${said && `：${quoteService(said, secrets)}`}`);
  }
  if (first.refusal && !first.picture && !first.url) {
    throw new Error(`服务商返回的不是图片：${quoteService(sanitize(first.refusal, 'b64_json'), secrets)}`);
  }
  return results;
}
