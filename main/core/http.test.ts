import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import { FormData, sendRequest } from './http.js';

let server: Server;
async function serve(handler: Parameters<typeof createServer>[1]): Promise<string> {
  server = createServer(handler as never).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}
afterEach(() => {
  server.closeAllConnections();
  server.close();
});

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
  const url = await serve((request, response) => {
    if (request.url === '/silent') return;
    response.write('first');
    if (request.url === '/slow') setTimeout(() => response.end(' second'), 150);
  });
  await expect(sendRequest(`${url}silent`, { headTimeoutMs: 30 })).rejects.toThrow(
    expect.objectContaining({ name: 'TimeoutError' }),
  );
  const slow = await sendRequest(`${url}slow`, { headTimeoutMs: 100 });
  expect(await slow.text()).toBe('first second');
  const endless = await sendRequest(`${url}endless`, { timeoutMs: 100 });
  await expect(endless.text()).rejects.toThrow(expect.objectContaining({ name: 'TimeoutError' }));
});

test('a cancel closes the connection and fails with its own reason', async () => {
  let gone: Promise<unknown> = Promise.resolve();
  const url = await serve((request, response) => {
    gone = once(request.socket, 'close');
    response.write('x');
  });
  const controller = new AbortController();
  const response = await sendRequest(url, { signal: controller.signal });
  controller.abort();
  await expect(response.text()).rejects.toThrow(expect.objectContaining({ name: 'AbortError' }));
  await gone;
});
