import http, { type IncomingMessage, type OutgoingHttpHeaders } from 'node:http';
import https from 'node:https';
import { writeWhole } from '../shared/files';

const USER_AGENT =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0.0.0 Safari/537.36';
const PAGE_HEADERS = {
  'User-Agent': USER_AGENT,
  Accept: 'text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8',
  'Accept-Language': 'zh-CN,zh;q=0.9,en;q=0.8',
};
const IMAGE_HEADERS = { 'User-Agent': USER_AGENT, Accept: 'image/*,*/*' };
const MAX_REDIRECTS = 20;
const MAX_IDLE_MS = 30_000;

interface Request<Result> {
  headers: OutgoingHttpHeaders;
  maxIdleMs: number;
  /** What the request fails with when its connection stays idle for longer. */
  idleMessage: string;
  read(answer: IncomingMessage): Promise<Result>;
}

function get<Result>(address: string, { headers, maxIdleMs, idleMessage, read }: Request<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    let isIdle = false;
    const fail = (error: unknown) => reject(isIdle ? new Error(idleMessage) : error);
    const client = address.startsWith('https') ? https : http;
    const request = client.get(address, { headers, timeout: maxIdleMs }, (answer) => {
      read(answer).then(resolve, fail);
    });
    request.on('error', fail);
    request.on('timeout', () => {
      isIdle = true;
      request.destroy();
    });
  });
}

async function readAll(answer: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for await (const chunk of answer) chunks.push(chunk);
  return Buffer.concat(chunks);
}

/** Decodes a page by the charset of its header or else of its meta tag, where that is known, and as UTF-8 otherwise. */
function decodePage(bytes: Buffer, contentType = ''): string {
  const metaTag = /<meta[^>]*charset\s*=\s*["']?\s*([\w:-]+)/i.exec(bytes.toString('latin1', 0, 16_384));
  for (const charset of [/charset\s*=\s*["']?([\w:-]+)/i.exec(contentType)?.[1], metaTag?.[1]]) {
    try {
      if (charset) return new TextDecoder(charset).decode(bytes);
    } catch {
      // an unknown charset
    }
  }
  return new TextDecoder().decode(bytes);
}

/** Fetches a page as text, over at most 20 redirects. */
export async function fetchUrl(address: string, maxIdleMs = MAX_IDLE_MS): Promise<string> {
  let current = address;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    const page = await get(current, {
      headers: PAGE_HEADERS,
      maxIdleMs,
      idleMessage: 'Request timeout',
      async read(answer) {
        const { statusCode = 0, headers } = answer;
        if (statusCode === 200) return decodePage(await readAll(answer), headers['content-type']);
        answer.resume();
        if (statusCode < 300 || statusCode > 399 || !headers.location) throw new Error(`HTTP ${statusCode}`);
        current = new URL(headers.location, current).href;
        return undefined;
      },
    });
    if (page !== undefined) return page;
  }
  throw new Error(`More than ${MAX_REDIRECTS} redirects`);
}

/** Downloads a picture into a new file, of which nothing remains when that fails. */
export async function downloadImage(address: string, path: string, maxIdleMs = MAX_IDLE_MS): Promise<void> {
  await get(address, {
    headers: IMAGE_HEADERS,
    maxIdleMs,
    idleMessage: 'Timeout',
    async read(answer) {
      if (answer.statusCode !== 200) {
        answer.resume();
        throw new Error(`Status ${answer.statusCode}`);
      }
      writeWhole(path, await readAll(answer)); // whole before it is written, so that a cut answer leaves nothing
    },
  });
}
