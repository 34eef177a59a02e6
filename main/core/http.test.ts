/*
 * Sends real requests to a small server whose handler each test supplies, and checks how
 * sendRequest treats bodies, time limits and cancels. Handler and client share one process, so a
 * handler can move the clock or hand a callback back to its test. The last test needs no server:
 * it only turns header values into pauses.
 */
import { once } from 'node:events';
import type { RequestListener } from 'node:http';
import { afterEach, expect, test, vi } from 'vitest';
import { startServer, type TestServer } from '#main/testing/httpServer';
import { holdTimers } from '#main/testing/timers';
import { pauseAskedFor, sendRequest } from './http';

let server: TestServer;
async function serve(handler: RequestListener): Promise<string> {
  server = await startServer(handler);
  return server.url;
}
afterEach(() => server.stop());

test('forms travel as multipart, and the body can be read piece by piece', async () => {
  const url = await serve((request, response) => {
    response.write(`${request.headers['content-type']?.split(';')[0]} `);
    request.pipe(response);
  });
  const form = new FormData();
  form.set('file', new Blob(['hello']), 'a.txt');
  const response = await sendRequest(url, { method: 'POST', body: form });
  let text = '';
  for await (const chunk of response.body ?? []) text += new TextDecoder().decode(chunk);
  expect(text).toMatch(/^multipart\/form-data [\s\S]*filename="a.txt"[\s\S]*hello/);
});

test('a head limit ends a late answer, but not a slow body; the whole limit ends both', async () => {
  holdTimers();
  let end = () => {};
  const url = await serve((request, response) => {
    // The clock moves only once the request has arrived, so the limit runs out while the head is
    // still due.
    if (request.url === '/silent') return void vi.advanceTimersByTime(500);
    response.write('first');
    end = () => response.end(' second');
  });
  const timeout = expect.objectContaining({ name: 'TimeoutError' });
  await expect(sendRequest(`${url}/silent`, { headTimeoutMs: 500 })).rejects.toThrow(timeout);
  await expect(sendRequest(`${url}/silent`, { timeoutMs: 500 })).rejects.toThrow(timeout);
  // The promise settles with the head, and sendRequest then clears its head timer, so the next 500
  // ms no longer count.
  const slow = await sendRequest(url, { headTimeoutMs: 500 });
  vi.advanceTimersByTime(500);
  end();
  expect(await slow.text()).toBe('first second');
  // Nothing ends this body, so only the whole limit, which runs on after the head, can finish the
  // read.
  const endless = await sendRequest(url, { timeoutMs: 500 });
  vi.advanceTimersByTime(500);
  await expect(endless.text()).rejects.toThrow(timeout);
});

test('a cancel fails the reader and closes the connection', async () => {
  let gone: Promise<unknown> = Promise.resolve();
  const url = await serve((request, response) => {
    gone = once(request.socket, 'close');
    response.write('x');
  });
  const controller = new AbortController();
  const response = await sendRequest(url, { signal: controller.signal });
  controller.abort();
  await expect(response.text()).rejects.toThrow(expect.objectContaining({ name: 'AbortError' }));
  // Settles only when the server's side of the socket has closed; a connection left open would
  // hang the test here.
  await gone;
});

test.each([
  ['3', 3000],
  ['Sun, 01 Mar 2026 00:01:00 GMT', 60_000],
  ['Sun, 01 Mar 2020 00:00:00 GMT', undefined],
  ['soon', undefined],
  [null, undefined],
])('"Retry-After: %s" asks for a pause of %s ms', (asked, pauseMs) => {
  // Midnight UTC, so the row at 00:01:00 lies 60,000 ms ahead. The date in 2020 gives a negative
  // difference and 'soon' gives NaN twice; neither passes `ms >= 0`.
  vi.setSystemTime('2026-03-01');
  expect(pauseAskedFor(asked)).toBe(pauseMs);
});
