/*
 * Checks who createAccess takes a request for, judging by its headers, and how the codes for new
 * tabs are used up. One access object serves all tests, and its two secrets go into the cookies of
 * the valid headers; the table then changes one thing at a time. Because that object keeps the
 * current code, the last test depends on the order of its calls.
 */
import { expect, test } from 'vitest';
import { createAccess } from './access';

const access = createAccess('ours.localhost', 4001);
const own = {
  host: 'trellisk.localhost',
  cookie: `a=b; trellisk=${access.windowSecret}`,
  'sec-fetch-site': 'same-origin',
};
/**
 * The tab's cookie carries the port in its name, unlike the window's, and its host names the port
 * too.
 */
const tab = { host: 'ours.localhost:4001', cookie: `trellisk-4001=${access.tabSecret}` };

test.each([
  { why: 'our window', headers: own, visitor: 'window' },
  { why: 'a tab that brought the code', headers: tab, visitor: 'tab' },
  { why: 'no cookie', headers: { host: own.host } },
  { why: 'a guessed cookie', headers: { ...own, cookie: `trellisk=${'x'.repeat(43)}` } },
  { why: 'a cookie of other letters', headers: { ...own, cookie: `trellisk=${'é'.repeat(43)}` } },
  { why: "the tab's cookie under the window's name", headers: { ...own, cookie: `trellisk=${access.tabSecret}` } },
  { why: 'another host name', headers: { ...own, host: 'evil.example' } },
  { why: 'another port', headers: { ...tab, host: 'ours.localhost:4002' } },
  { why: 'the name that all programs of the machine share', headers: { ...tab, host: 'localhost:4001' } },
  { why: 'a page of another origin', headers: { ...own, origin: 'http://evil.example' } },
  { why: 'another site without an origin', headers: { ...own, 'sec-fetch-site': 'cross-site' } },
])('$why', ({ headers, visitor }) => {
  // Rows without a visitor leave it undefined, which is the expected answer for a request that is
  // turned away.
  expect(access.visitorOf(headers)).toBe(visitor);
});

test('a WebSocket must name its origin', () => {
  // The same headers pass as the window in the table above; only the second argument makes the
  // absent origin count.
  expect(access.visitorOf(own, true)).toBeUndefined();
  expect(access.visitorOf({ ...own, origin: 'http://trellisk.localhost' }, true)).toBe('window');
});

test('a code works once, and a new one ends the one before', () => {
  const codeOf = (address: string) => new URL(address).searchParams.get('code') ?? '';
  const first = codeOf(access.newTabAddress());
  const second = codeOf(access.newTabAddress());
  // The older code is tried first, which also shows that a failed attempt doesn't use up the newer
  // one.
  expect(access.redeem(first)).toBeUndefined();
  expect(access.redeem(second)).toContain('HttpOnly; SameSite=Strict');
  expect(access.redeem(second)).toBeUndefined();
});
