/*
 * Checks testVectorEndpoint against local servers that serve starts and that stop when their test
 * finishes: what it sends, the dimension it returns and the message for each kind of failure.
 */
import type { RequestListener } from 'node:http';
import { expect, onTestFinished, test } from 'vitest';
import { readJson, sendJson, startServer } from '#main/testing/httpServer';
import { testVectorEndpoint } from './vectorProbe';

async function serve(handler: RequestListener) {
  const server = await startServer(handler);
  onTestFinished(server.stop);
  return server.url;
}

test('asks the completed address for one embedding, with the key only when there is one', async () => {
  const asked: unknown[] = [];
  const url = await serve(async (request, response) => {
    asked.push([request.url, request.headers.authorization, await readJson(request)]);
    sendJson(response, 200, { data: [{ embedding: [1, 2, 3] }] });
  });
  // Three numbers make dimension 3. The base /api gains /v1 before /embeddings, while /v2/ keeps
  // its version and loses only the last slash.
  expect(await testVectorEndpoint(`${url}/api`, 'key', 'm')).toEqual({ dimension: 3 });
  await testVectorEndpoint(`${url}/v2/`, '', 'm');
  expect(asked).toEqual([
    ['/api/v1/embeddings', 'Bearer key', { model: 'm', input: ['test'] }],
    ['/v2/embeddings', undefined, { model: 'm', input: ['test'] }],
  ]);
});

// The first service repeats the key, which must come out masked. In the last row data[0] is null,
// which has to end in the format error and not in a TypeError.
test.each([
  { status: 401, body: 'wrong key sk-12345678', error: '401: wrong key ***' },
  { status: 200, body: '<html>', error: '返回格式异常' },
  { status: 200, body: '{"data":[null]}', error: '返回格式异常' },
])('tells of $status $body', async ({ status, body, error }) => {
  const url = await serve((_request, response) => response.writeHead(status).end(body));
  await expect(testVectorEndpoint(url, 'sk-12345678', 'm')).rejects.toThrow(error);
});

test('gives up on a service that does not answer, or hangs up', async () => {
  await expect(testVectorEndpoint(await serve(() => {}), '', 'm', 50)).rejects.toThrow('请求超时');
  const hangUp = await serve((_request, response) => void response.destroy());
  await expect(testVectorEndpoint(hangUp, '', 'm')).rejects.toThrow('无法连接服务');
});
