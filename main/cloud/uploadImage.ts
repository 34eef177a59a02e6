// Pictures on their way into a form for the cloud: found, checked, and brought under the form's size limit.

import { readFile, stat } from 'node:fs/promises';
import { extensionOf, isWebAddress } from '#common/paths';
import { imageTypeOfBytes, looksLikeBase64, plainImageType } from '#common/pictures/imageData';
import { codeOf, describeFetchError, sendRequest } from '#main/core/http';
import { preparePublished } from '#main/core/images';
import { getAbsolutePath, pathOfLocalFile } from '#main/files/paths';

const DOWNLOAD_LIMIT_MS = 30_000;
const MIME_OF_EXT = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['webp', 'image/webp'],
]);

/** The limit, and what the user is told when a picture cannot be sent. A text that ends in "：" gets the reason. */
export interface UploadRules {
  maxBytes: number;
  /** Data that is no PNG, JPEG or WebP; a file gets "，请检查文件是否损坏" added. */
  undecodable: string;
  tooLarge: string;
  missing: string;
  unreadable: string;
  notAFile: string;
  wrongExtension: string;
  downloadFailed: string;
  downloadRefused: string;
}

interface Picture {
  bytes: Uint8Array;
  ext: string;
  mime: string;
}

interface UploadImage {
  blob: Blob;
  ext: string;
  /** It became a JPEG in order to fit. */
  compressed: boolean;
}

function normalizeImageMime(contentType = '') {
  const type = plainImageType(contentType);
  const [ext, mime] = [...MIME_OF_EXT].find(([, each]) => each === type) ?? [];
  return ext && mime ? { ext, mime } : undefined;
}

/** A data URI, or bare base64, whose first bytes tell its type */
function decodeText(text: string, rules: UploadRules): Picture {
  const header = /^data:([\w/]+);base64,/i.exec(text);
  const bytes = Buffer.from(text.slice(header?.[0].length), 'base64');
  const type = normalizeImageMime(header ? header[1] : imageTypeOfBytes(bytes));
  if (!type || !bytes.length) throw new Error(rules.undecodable);
  return { bytes, ...type };
}

async function download(url: string, rules: UploadRules): Promise<Picture> {
  try {
    const response = await sendRequest(url, { timeoutMs: DOWNLOAD_LIMIT_MS });
    const type = response.ok && normalizeImageMime(response.headers.get('content-type') ?? '');
    if (type) return { bytes: new Uint8Array(await response.arrayBuffer()), ...type };
    await response.body?.cancel();
  } catch (cause) {
    throw new Error(rules.downloadFailed + describeFetchError(cause), { cause });
  }
  throw new Error(rules.downloadRefused);
}

async function readStored(storedPath: string, rules: UploadRules): Promise<Picture> {
  const fail = (cause: Error): never => {
    const isMissing = ['ENOENT', 'ENOTDIR', 'ENAMETOOLONG'].includes(codeOf(cause));
    throw new Error(isMissing ? rules.missing : rules.unreadable + cause.message, { cause });
  };
  const path = getAbsolutePath(storedPath);
  if (!(await stat(path).catch(fail)).isFile()) throw new Error(rules.notAFile);
  const ext = extensionOf(path);
  const mime = MIME_OF_EXT.get(ext);
  if (!mime) throw new Error(rules.wrongExtension);
  return { bytes: await readFile(path).catch(fail), ext, mime };
}

async function fitUnderLimit(picture: Picture, rules: UploadRules, advice = ''): Promise<UploadImage> {
  const fitted = await preparePublished(picture.bytes, rules.maxBytes);
  if ('error' in fitted)
    throw new Error(fitted.error === 'cannot_decode' ? rules.undecodable + advice : rules.tooLarge);
  const { ext, mime } = fitted.compressed ? { ext: 'jpg', mime: 'image/jpeg' } : picture;
  return { blob: new Blob([fitted.bytes], { type: mime }), ext, compressed: fitted.compressed };
}

/** A stored path, absolute or within the data directory. Throws one of the rules' texts. */
export async function loadFileForUpload(storedPath: string, rules: UploadRules): Promise<UploadImage> {
  return fitUnderLimit(await readStored(storedPath, rules), rules, '，请检查文件是否损坏');
}

/** A data URI, bare base64, a web address, a `local-file:` address or a stored path. Throws one of the rules' texts. */
export async function loadImageForUpload(source: string, rules: UploadRules): Promise<UploadImage> {
  if (source.startsWith('data:') || looksLikeBase64(source)) return fitUnderLimit(decodeText(source, rules), rules);
  if (isWebAddress(source)) return fitUnderLimit(await download(source, rules), rules);
  return loadFileForUpload(/^local-file:/i.test(source) ? pathOfLocalFile(source) : source, rules);
}
