// Answers the pages' own files, each with the content-security policy.
import { createReadStream, readFileSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join } from 'node:path';
import type { PageBoot } from '#common/protocol/boot';

const POLICY =
  "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; connect-src 'self' https: http:; " +
  "img-src 'self' data: https: http: local-file:; media-src 'self' https: http: local-file: blob:";

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

export const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);

export function setPageHeaders(response: ServerResponse) {
  response.setHeader('Content-Security-Policy', POLICY);
  response.setHeader('X-Content-Type-Options', 'nosniff');
  response.setHeader('X-DNS-Prefetch-Control', 'off'); // a link in a reply would tell its host name by being shown
  response.setHeader('X-Frame-Options', 'DENY');
  response.setHeader('Cross-Origin-Resource-Policy', 'same-origin');
  response.setHeader('Referrer-Policy', 'same-origin');
}

/** The script that stands first in the page: what it needs to know, read again at each load, and the built bridge. */
export function sendBridgeScript(response: ServerResponse, folder: string, boot: PageBoot) {
  const script = readFileSync(join(folder, 'bridge.js'), 'utf8');
  response.writeHead(200, { 'Content-Type': TYPES['.js'], 'Cache-Control': 'no-store' });
  response.end(`(() => {\n${script}\ntrelliskBridge.publish(${JSON.stringify(boot)});\n})();\n`);
}

/** Hashed assets never change under their name; everything else is asked for again. */
export function createPageFiles(folder: string) {
  return async (request: IncomingMessage, response: ServerResponse, path: string) => {
    const name = path === '/' ? '/index.html' : decodeURIComponent(path);
    const file = join(folder, join('/', name));
    const found = await stat(file).catch(() => undefined);
    if (!found?.isFile()) {
      response.writeHead(404).end();
      return;
    }
    response.writeHead(200, {
      'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream',
      'Content-Length': found.size,
      'Cache-Control': name.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
    });
    if (request.method === 'HEAD') response.end();
    else
      createReadStream(file)
        .on('error', () => response.destroy())
        .pipe(response);
  };
}
