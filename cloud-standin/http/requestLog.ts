// The requests that came in, for tests that ask what the application sent.
import type { IncomingHttpHeaders } from 'node:http';
import { type Body, readLeniently } from './body';
import { fitsPath } from './paths';

const MAX_ENTRIES = 5000;
const MAX_BODY_BYTES = 256 * 1024 * 1024;

interface LoggedRequest {
  n: number;
  at: string;
  method: string;
  path: string;
  query: Record<string, string>;
  headers: IncomingHttpHeaders;
  /** JSON as it came; of a form its fields, and what its files are, in their order. */
  body: unknown;
  /** Null while unanswered, and for good when the connection was cut first. */
  status: number | null;
}

type Entry = LoggedRequest & { bytes?: Buffer };

function describeForm(form: FormData): object[] {
  return [...form].map(([name, value]) =>
    typeof value === 'string' ? { name, value } : { name, file: value.name, type: value.type, size: value.size },
  );
}

export class RequestLog {
  #entries: Entry[] = [];
  #count = 0;
  #bodyBytes = 0;

  add(request: Pick<LoggedRequest, 'method' | 'path' | 'query' | 'headers'>): Entry {
    const entry: Entry = { n: ++this.#count, at: new Date().toISOString(), ...request, body: null, status: null };
    this.#entries.push(entry);
    if (this.#entries.length > MAX_ENTRIES) this.#bodyBytes -= this.#entries.shift()?.bytes?.length ?? 0;
    return entry;
  }

  /** Keeps what a request said; the oldest bodies go when all together grow too large. */
  addBody(entry: Entry, body: Body): void {
    if (body.form) {
      entry.body = describeForm(body.form);
    } else if (body.bytes.length && this.#entries.includes(entry)) {
      entry.bytes = body.bytes;
      this.#bodyBytes += body.bytes.length;
    }
    for (const old of this.#entries) {
      if (this.#bodyBytes <= MAX_BODY_BYTES) break;
      this.#bodyBytes -= old.bytes?.length ?? 0;
      old.bytes = undefined;
    }
  }

  list(pathPattern: string, since: number): LoggedRequest[] {
    return this.#entries
      .filter((entry) => entry.n > since && fitsPath(entry.path, pathPattern))
      .map(({ bytes, ...entry }) => (bytes ? { ...entry, body: readLeniently(bytes) } : entry));
  }

  /** Forgets the requests. Numbers run on, so that a `since` taken before still holds. */
  clear(): void {
    this.#entries = [];
    this.#bodyBytes = 0;
  }
}
