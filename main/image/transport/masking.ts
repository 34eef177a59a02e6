// Keeps keys, tokens and picture data out of what is stored, pushed and logged about a request.

import { createHash } from 'node:crypto';
import { isRecord } from '#common/loose';
import { looksLikeBase64, splitDataUrl } from '#common/pictures/imageData';
import { hideSecrets } from '#main/core/http';

const SENSITIVE_HEADER_NAMES = new Set([
  'authorization',
  'x-api-key',
  'api-key',
  'api_key',
  'apikey',
  'x-auth-token',
  'cookie',
  'set-cookie',
]);

const IMAGE_FIELD_NAMES = new Set([
  'image',
  'images',
  'image_url',
  'image_urls',
  'input_image',
  'input_images',
  'reference_image',
  'reference_images',
  'init_image',
  'mask',
  'b64_json',
]);

/** A masked copy of headers or of a JSON body. `name` is that of the field which holds the value. */
export function sanitize(value: unknown, name = ''): unknown {
  if (Array.isArray(value)) return value.map((each) => sanitize(each, name));
  if (isRecord(value))
    return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, sanitize(each, key)]));
  if (isSecretField(name, value)) return maskHeaderValue(String(value));
  return typeof value === 'string' && IMAGE_FIELD_NAMES.has(name.toLowerCase()) ? maskImageString(value) : value;
}

/** The keys and tokens that stand in headers or fields, at any depth. */
export function findSecrets(value: unknown, name = ''): string[] {
  if (Array.isArray(value)) return value.flatMap((each) => findSecrets(each, name));
  if (isRecord(value)) return Object.entries(value).flatMap(([key, each]) => findSecrets(each, key));
  return isSecretField(name, value) ? [splitScheme(String(value)).token] : [];
}

export function maskSecrets(text: string, secrets: string[]): string {
  return hideSecrets(text, secrets, { shortest: 6, mask: maskToken });
}

export function sha256Short(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex').slice(0, 12);
}

/** A key of digits alone becomes a number when it is a custom parameter. */
function isSecretField(name: string, value: unknown): boolean {
  return SENSITIVE_HEADER_NAMES.has(name.toLowerCase()) && ['string', 'number'].includes(typeof value);
}

function splitScheme(value: string): { scheme?: string; token: string } {
  const [, scheme, token = ''] = /^(?:(Bearer|Basic|Token|Digest)\s+)?(.*)$/is.exec(value.trim()) ?? [];
  return { scheme, token };
}

function maskHeaderValue(value: string): string {
  const { scheme, token } = splitScheme(value);
  return scheme ? `${scheme} ${maskToken(token)}` : maskToken(token);
}

function maskToken(token: string): string {
  if (!token) return '';
  return token.length <= 15 ? '***' : `${token.slice(0, 8)}***${token.slice(-4)}`;
}

function maskImageString(value: string): string {
  const { mimeType, base64 } = splitDataUrl(value);
  const describe = (kind: string) =>
    `<${kind}, ${Math.floor((base64.length * 3) / 4)} bytes, sha256:${sha256Short(base64)}>`;
  if (mimeType) return /[\r\n]/.test(base64) ? value : describe(`dataURI ${mimeType}`);
  return looksLikeBase64(value) ? describe('base64') : value;
}
