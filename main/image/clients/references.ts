// Reads the reference pictures and the mask of an order, and prepares them for sending.

import { readFile, stat } from 'node:fs/promises';
import { isWebAddress } from '#common/paths';
import { imageTypeOfBytes, plainImageType, splitDataUrl } from '#common/pictures/imageData';
import { writeBehindGate } from '#main/core/gate';
import { describeFetchError } from '#main/core/http';
import { pathOfLocalFile } from '#main/files/paths';
import { fetchWithTimeout } from '../transport/requests';
import { fitMask } from './masks';
import type { ImageOrder } from './order';
import { makeSendable, type Reference } from './shrinking';

/** The pictures of one run share their list, and so the work on it. It is forgotten with that list. */
const preparedLists = new WeakMap<string[], Promise<Reference>[]>();

/**
 * `references` keep the order of refImages. `mask` is decoded, and already has the new size of the
 * first reference if shrinking changed that.
 */
interface Uploads {
  references: Reference[];
  mask?: Buffer;
}

interface Preparation {
  /** For a reference that does not name its type. */
  fallbackType: string;
  /**
   * Without it a reference is finished before the next is begun, and one that fails keeps the
   * later ones from starting.
   */
  sideBySide?: boolean;
}

export async function prepareUploads(order: ImageOrder, { fallbackType, sideBySide }: Preparation): Promise<Uploads> {
  const preparing: Promise<Reference>[] = [];
  for (const index of order.refImages.keys()) {
    preparing.push(prepareRefImageForUpload(order, index, fallbackType));
    // The push above has already started the work, so without this wait they would all run
    // together.
    if (!sideBySide) await preparing[index];
  }
  // Keeps the order of the list, whichever finishes first. One failure fails the whole upload.
  const references = await Promise.all(preparing);
  if (!order.mask) return { references };
  const mask = Buffer.from(splitDataUrl(order.mask).base64, 'base64');
  // The mask belongs to the first reference. If that shrinks from 4000x3000 to 1024x768, the mask
  // must follow; if its size stayed, so does the mask.
  const resizedTo = references[0]?.resizedTo;
  return { references, mask: resizedTo ? await fitMask(mask, resizedTo) : mask };
}

export function toDataUrl({ buffer, mimeType }: Reference): string {
  return `data:${mimeType};base64,${buffer.toString('base64')}`;
}

function prepareRefImageForUpload({ refImages, timing }: ImageOrder, index: number, fallbackType: string) {
  const input = refImages[index]?.trim() ?? '';
  // A download is not shared: it may fail for one picture and succeed for the next.
  if (isWebAddress(input)) return download(input, fallbackType, timing.referenceMs).then(makeSendable);
  const prepared = preparedLists.get(refImages) ?? [];
  preparedLists.set(refImages, prepared);
  // Keeps the promise and not its result, so an order that comes while the work is running joins
  // it. A failure is kept too, and meets later orders with the same list.
  prepared[index] ??= readRefImageBytes(input, fallbackType).then(makeSendable);
  return prepared[index];
}

async function readRefImageBytes(input: string, fallbackType: string): Promise<Reference> {
  if (/^local-file:/i.test(input)) return writeBehindGate(() => readStoredFile(input));
  const { mimeType, base64 } = splitDataUrl(input);
  return { buffer: Buffer.from(base64, 'base64'), mimeType: normalizeImageMime(mimeType, fallbackType) };
}

async function readStoredFile(address: string): Promise<Reference> {
  const path = pathOfLocalFile(address);
  // Any failure of stat becomes undefined, so a missing file and a directory end with the same
  // message.
  const found = await stat(path).catch(() => undefined);
  if (!found?.isFile()) throw new Error('参考图文件不存在或已被删除');
  const buffer = await readFile(path);
  // The bytes decide, not the file's ending, and there is no fallback here: unknown bytes end the
  // order.
  const mimeType = imageTypeOfBytes(buffer);
  if (!mimeType) throw new Error('参考图格式无法解析');
  return { buffer, mimeType };
}

async function download(url: string, fallbackType: string, timeoutMs: number): Promise<Reference> {
  const response = await fetchWithTimeout(url, {}, timeoutMs);
  if (!response.ok) {
    // An unread body can hold its connection, so it is given up before the error is thrown.
    await response.body?.cancel();
    throw new Error(`参考图下载失败 HTTP ${response.status}: ${url}`);
  }
  // The transfer can still break off after a good status.
  const bytes = await response.arrayBuffer().catch((error) => {
    throw new Error(describeFetchError(error), { cause: error });
  });
  return {
    buffer: Buffer.from(bytes),
    mimeType: normalizeImageMime(response.headers.get('content-type'), fallbackType),
  };
}

/**
 * This type reaches the service only where makeSendable cannot decode the picture; otherwise the
 * type comes from the bytes or from shrinking.
 */
function normalizeImageMime(mimeType: string | null, fallbackType: string): string {
  const type = plainImageType(mimeType);
  return type.startsWith('image/') ? type : fallbackType;
}
