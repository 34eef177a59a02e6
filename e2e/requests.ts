// What the page asks the cloud: its answers may be on their way when a test goes on.
import type { Page, Request } from 'playwright-core';
import { expect } from 'vitest';

const unanswered = new WeakMap<Page, Set<Request>>();

export function followRequests(page: Page) {
  if (unanswered.has(page)) return;
  const requests = new Set<Request>();
  unanswered.set(page, requests);
  page.on('request', (request) => request.resourceType() === 'fetch' && requests.add(request));
  page.on('requestfinished', (request) => requests.delete(request));
  page.on('requestfailed', (request) => requests.delete(request));
}

/** Waits for the answers to all that the page has asked: what a test plays next, or counts, then meets none of it. */
export const allAnswered = (page: Page) => expect.poll(() => unanswered.get(page)?.size).toBe(0);
