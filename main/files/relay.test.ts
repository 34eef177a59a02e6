/*
 * Tests the relay between two real local servers: one runs `serveRelay`, the other plays the
 * outside host. The function that `startRelay` returns fetches an address through the first, and
 * each test sets up the second to answer, or to note what it was sent. Both stop when the test
 * that started them has finished.
 */
import type { IncomingHttpHeaders, RequestListener } from 'node:http';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startServer } from '#main/testing/httpServer';
import { serveRelay } from './relay';

async function listen(handler: RequestListener): Promise<string> {
  const server = await startServer(handler);
  onTestFinished(server.stop);
  return server.url;
}

async function startRelay() {
  const origin = await listen((request, response) => {
    // `request.url` holds only path and query, so it needs some base to be parsed.
    void serveRelay(request, response, new URL(request.url ?? '', 'http://localhost').searchParams);
  });
  // `URLSearchParams` encodes the address, so a "?" or "&" of its own stays part of `url`.
  return (url: string, init?: RequestInit) => fetch(`${origin}/relay?${new URLSearchParams({ url })}`, init);
}

test('a range of an outside video passes, and the other host learns nothing of the page', async () => {
  const relay = await startRelay();
  let seen: IncomingHttpHeaders = {};
  const host = await listen((request, response) => {
    seen = request.headers;
    // "cde" are bytes 2 to 4, both included. The cookie is there to be dropped on the way back.
    const headers = { 'content-type': 'video/mp4', 'content-range': 'bytes 2-4/9', 'set-cookie': 'a=b' };
    response.writeHead(206, headers).end('cde');
  });
  const headers = { range: 'bytes=2-4', cookie: 'trellisk=secret', referer: 'http://trellisk.localhost/' };
  const answer = await relay(`${host}/v.mp4`, { headers });
  expect([answer.status, await answer.text()]).toEqual([206, 'cde']);
  expect(answer.headers.get('content-range')).toBe('bytes 2-4/9');
  expect(answer.headers.get('set-cookie')).toBeNull();
  expect(answer.headers.get('content-security-policy')).toContain('sandbox');
  expect(seen).toMatchObject({ range: 'bytes=2-4' });
  expect([seen.cookie, seen.referer]).toEqual([undefined, undefined]);
});

test('what is no picture or video of the web is refused', async () => {
  vi.spyOn(console, 'error').mockReturnValueOnce();
  const relay = await startRelay();
  const host = await listen((request, response) => {
    if (request.url === '/gone.png') response.writeHead(404, { 'content-type': 'image/png' });
    else response.setHeader('content-type', 'text/html');
    response.end('<script>');
  });
  // In order: a type that is neither picture nor video, an error status despite a picture's type,
  // a scheme other than http, a text that is no URL, and a port where no server is expected to
  // listen.
  const addresses = [`${host}/page`, `${host}/gone.png`, 'file:///etc/passwd', 'not an address', 'http://127.0.0.1:1/'];
  const statuses = await Promise.all(addresses.map(async (address) => (await relay(address)).status));
  expect(statuses).toEqual([415, 404, 400, 400, 502]);
});

test('leaving the page ends the request to the other host', async () => {
  const relay = await startRelay();
  const ended = new Promise<void>((end) => {
    void listen((request, response) => {
      request.once('close', end);
      response.writeHead(200, { 'content-type': 'image/png' });
      // `writeHead` alone sends nothing yet; this first write takes the headers along, so the
      // relay can answer and `relay` resolves. The body is never ended, which leaves it to the
      // abort to close the request.
      response.write('begins');
    }).then(async (host) => {
      const left = new AbortController();
      await relay(host, { signal: left.signal });
      left.abort();
    });
  });
  // Nothing is asserted: if the abort did not reach the host, this would wait until the test runs
  // out of time.
  await ended;
});
