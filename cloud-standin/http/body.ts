// Reads request bodies: JSON and multipart forms.
import type { IncomingMessage } from 'node:http';
import { Refusal } from './errors';

const MAX_BODY_BYTES = 128 * 1024 * 1024;

export interface Body {
  readonly bytes: Buffer;
  /** Of a multipart body that could be read. */
  readonly form?: FormData;
}

/** Reads the body to its end. One that is too large is read and dropped, so that the caller gets to see the refusal. */
export async function readBody(request: IncomingMessage): Promise<Body> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size <= MAX_BODY_BYTES) chunks.push(chunk);
    else chunks.length = 0;
  }
  if (size > MAX_BODY_BYTES) throw new Refusal(413, '请求内容不能超过 128 MB');
  const bytes = Buffer.concat(chunks);
  const type = request.headers['content-type'] ?? '';
  if (!type.startsWith('multipart/form-data')) return { bytes };
  const form = new Request('http://form/', { method: 'POST', headers: { 'content-type': type }, body: bytes });
  return { bytes, form: await form.formData().catch(() => undefined) };
}

export function parseJson(bytes: Buffer): unknown {
  try {
    return JSON.parse(bytes.toString('utf8'));
  } catch {
    throw new Refusal(400, '请求内容不是有效的 JSON');
  }
}

/** What a body says, whatever it is: JSON, or else its text. */
export function readLeniently(bytes: Buffer): unknown {
  const text = bytes.toString('utf8');
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** Whether some text inside the value holds `wanted`. */
export function holdsText(value: unknown, wanted: string): boolean {
  if (typeof value === 'string') return value.includes(wanted);
  return typeof value === 'object' && value !== null && Object.values(value).some((part) => holdsText(part, wanted));
}
