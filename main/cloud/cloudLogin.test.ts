/*
 * Runs the cloud login against a local HTTP server, with one test window that records what is
 * pushed to it. The server notes each request and its bearer in `seen`, leaves renewals to
 * `answerRefresh`, and answers other requests with 200 or 401, depending on whether the bearer
 * equals `valid`. The token is state of the login module and outlasts a test, so `beforeEach` sets
 * it to 'old', which the server refuses: the first `call` of a test therefore leads to a renewal.
 */
import type { ServerResponse } from 'node:http';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { registerWindow } from '#main/core/windows';
import { sendJson, startServer, type TestServer } from '#main/testing/httpServer';
import { createTestWindow } from '#main/testing/window';
import { cloudUrl, fetchWithCloudAuth, getCloudToken, refreshCloudToken, setCloudToken } from './cloudLogin';

let server: TestServer;
let answerRefresh: (response: ServerResponse) => void;
let seen: string[] = [];
let valid = 'new';
const window = createTestWindow();

beforeAll(async () => {
  server = await startServer((request, response) => {
    const bearer = request.headers.authorization?.replace('Bearer ', '') ?? '';
    seen.push(`${request.url} ${bearer}`);
    if (request.url === '/api/auth/refresh') answerRefresh(response);
    else sendJson(response, bearer === valid ? 200 : 401, {});
  });
  vi.stubEnv('TRELLISK_CLOUD', server.url);
  registerWindow(window);
});
afterAll(() => server.stop());
beforeEach(() => {
  seen = [];
  window.pushed = [];
  valid = 'new';
  setCloudToken('old');
  answerRefresh = (response) => sendJson(response, 200, { token: 'new' });
});

const refreshes = () => seen.filter((line) => line.startsWith('/api/auth/refresh'));
const call = () => fetchWithCloudAuth(cloudUrl('/thing'), {}, 'thing failed');

test('calls that meet an expired login share one renewal and are sent again', async () => {
  const answers = await Promise.all([call(), call(), call()]);
  expect(answers.map((answer) => answer.status)).toEqual([200, 200, 200]);
  // The first 401 starts the renewal. A later one either joins the request in flight or finds that
  // the token is no longer 'old' and takes the new one without asking.
  expect(refreshes()).toEqual(['/api/auth/refresh old']);
  expect(window.pushed).toEqual([{ event: 'cloud:tokenUpdated', payload: { token: 'new' } }]);
});

test('a refused renewal ends the login once, in every window', async () => {
  answerRefresh = (response) => sendJson(response, 403, {});
  const answers = await Promise.all([call(), call()]);
  expect(answers.map((answer) => answer.status)).toEqual([401, 401]);
  expect(getCloudToken()).toBeNull();
  // Whichever caller goes on first clears the login, so for the other 'old' belongs to no current
  // login and nothing is pushed again.
  expect(window.pushed).toEqual([{ event: 'cloud:authExpired', payload: { reason: 'thing failed' } }]);
  await expect(call()).rejects.toThrow('Cloud login required');
});

test('a call is not sent again at the cost of an account that signs in during its renewal', async () => {
  answerRefresh = (response) => {
    // The sign-out is what matters here: it empties the set of the login's tokens. With 'new' set
    // alone, 'old' would still count as the same login and the call would be sent again with
    // 'new'.
    setCloudToken(null);
    setCloudToken('new');
    sendJson(response, 200, { token: 'newer' });
  };
  expect((await call()).status).toBe(401);
  expect(seen).toEqual(['/api/thing old', '/api/auth/refresh old']);
  expect([getCloudToken(), window.pushed]).toEqual(['new', []]);
});

test.each([
  { why: 'an error', answer: (response: ServerResponse) => sendJson(response, 500, {}), message: /服务暂时不可用/ },
  { why: 'no answer', answer: (response: ServerResponse) => void response.destroy(), message: /fetch failed/ },
  {
    why: 'half an answer',
    // Destroyed only once the piece is written, so that the failure comes while the body is read
    // and not while the request is sent.
    answer: (response: ServerResponse) => void response.write('{"token":', () => response.destroy()),
    message: /terminated/,
  },
])('a renewal that meets $why costs only the call', async ({ answer, message }) => {
  answerRefresh = answer;
  await expect(call()).rejects.toThrow(message);
  expect(getCloudToken()).toBe('old');
  expect(window.pushed).toEqual([]);
});

test.each([
  { why: 'a newer login of the pages wins over the answer', pushed: 'pushed', status: 200 },
  { why: 'a newer login of the pages wins over a refusal', pushed: 'pushed', status: 401 },
  { why: 'a sign-out is not undone', pushed: null, status: 200 },
])('during a renewal, $why', async ({ pushed, status }) => {
  answerRefresh = (response) => {
    setCloudToken(pushed);
    sendJson(response, status, { token: 'new' });
  };
  // Asked directly, without a 401 before it: the result is the token held at the end, whatever the
  // answer was.
  expect(await refreshCloudToken()).toBe(pushed);
  expect(getCloudToken()).toBe(pushed);
  expect(window.pushed).toEqual([]);
});
