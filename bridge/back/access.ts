// Who may talk to the server: our own window, and a browser tab on this machine that brought the one-time code.
import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';

/** The window's host name exists in its browser alone, so its origin, and what pages store there, outlives the port. */
export const WINDOW_HOST = 'trellisk.localhost';

export type Visitor = 'window' | 'tab';

export interface Access {
  windowSecret: string;
  tabSecret: string;
  /** Name and port under which tabs come */
  tabHost: string;
  /** A fresh address for a browser tab; its code works once, and the one before it no more. */
  newTabAddress(): string;
  /** Takes the code and answers the cookie that stands for it, or nothing. */
  redeem(code: string): string | undefined;
  /** Who sent a request, or nothing when it is to be refused. */
  visitorOf(headers: IncomingHttpHeaders, isSocket?: boolean): Visitor | undefined;
}

const newSecret = () => randomBytes(32).toString('base64url');

function isSame(given = '', expected: string): boolean {
  const [bytes, wanted] = [Buffer.from(given), Buffer.from(expected)];
  return bytes.length === wanted.length && timingSafeEqual(bytes, wanted); // which fails for other lengths
}

function cookieOf(headers: IncomingHttpHeaders, name: string): string | undefined {
  for (const pair of (headers.cookie ?? '').split('; ')) {
    if (pair.startsWith(`${name}=`)) return pair.slice(name.length + 1);
  }
}

export function createAccess(tabHostName: string, port: number, tabSecret = newSecret()): Access {
  const windowSecret = newSecret();
  const tabHost = `${tabHostName}:${port}`;
  const tabCookie = `trellisk-${port}`; // cookies don't separate ports
  let code: string | undefined;

  return {
    windowSecret,
    tabSecret,
    tabHost,
    newTabAddress() {
      code = randomBytes(16).toString('base64url');
      return `http://${tabHost}/enter?code=${code}`;
    },
    redeem(given) {
      if (!code || !isSame(given, code)) return;
      code = undefined;
      return `${tabCookie}=${tabSecret}; HttpOnly; SameSite=Strict; Path=/`;
    },
    visitorOf(headers, isSocket = false) {
      const visitor = headers.host === WINDOW_HOST ? 'window' : headers.host === tabHost ? 'tab' : undefined;
      if (!visitor) return; // also stops names that were made to point here
      const secret = visitor === 'window' ? windowSecret : tabSecret;
      if (!isSame(cookieOf(headers, visitor === 'window' ? 'trellisk' : tabCookie), secret)) return;
      const origin = headers.origin;
      if (origin ? origin !== `http://${headers.host}` : isSocket) return; // a WebSocket always names its origin
      const site = headers['sec-fetch-site'];
      if (site !== undefined && site !== 'same-origin' && site !== 'none') return;
      return visitor;
    },
  };
}
