// What was sent for a picture that failed, in a form that the user may see and pass on.

import { parseColumn } from '#main/core/store/columns';
import { maskSecrets, sanitize, sha256Short } from './masking';

export interface ImageRequest {
  channel: 'custom' | 'cloud' | 'duomi';
  url: string;
  headers: Record<string, string>;
  body: Record<string, unknown> | FormData;
  /** The keys and tokens that go with it; no text of the service may repeat them. */
  secrets: string[];
}

/** A new error for each request: one failure, such as that of a login's renewal, may end several of them. */
class RequestFailure extends Error {
  readonly rawRequest: string;
  constructor(cause: unknown, rawRequest: string) {
    super(cause instanceof Error ? cause.message : '', { cause });
    this.rawRequest = rawRequest;
  }
}

/** Runs all that follows from a finished request; a failure of it carries the request's snapshot. */
export async function withSnapshot<T>(request: ImageRequest, exchange: () => Promise<T>): Promise<T> {
  const snapshot = await buildRequestSnapshot(request);
  try {
    return await exchange();
  } catch (error) {
    throw error instanceof RequestFailure ? error : new RequestFailure(error, snapshot);
  }
}

export function extractRawRequest(error: unknown): string {
  return error instanceof RequestFailure ? error.rawRequest : '';
}

async function buildRequestSnapshot({ channel, url, headers, body, secrets }: ImageRequest): Promise<string> {
  const snapshot = {
    timestamp: new Date().toISOString(),
    channel,
    url,
    method: 'POST',
    headers: sanitize(headers),
    body: body instanceof FormData ? await describeFormData(body) : sanitize(body),
  };
  // A key may stand under any other name too.
  return JSON.stringify(
    snapshot,
    (_name, value) => (typeof value === 'string' ? maskSecrets(value, secrets) : value),
    2,
  );
}

async function describeFormData(form: FormData) {
  const parts = [...form].map(async ([name, part]) => {
    if (typeof part === 'string') return { name, kind: 'text', value: sanitizeTextPart(name, part) };
    const mime = part.type || 'application/octet-stream';
    const sha256 = sha256Short(new Uint8Array(await part.arrayBuffer()));
    return { name, kind: 'file', filename: part.name, mime, bytes: part.size, sha256 };
  });
  return { __multipart: true, parts: await Promise.all(parts) };
}

/** A list or record of the user's patch stands in a form as JSON text, and may hold keys and pictures too. */
function sanitizeTextPart(name: string, text: string): unknown {
  const parsed = parseColumn<unknown>(text, text);
  const masked = typeof parsed === 'object' && JSON.stringify(sanitize(parsed, name));
  return masked && masked !== JSON.stringify(parsed) ? masked : sanitize(text, name);
}
