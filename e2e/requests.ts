// What the page asks, of the cloud and of the back end: answers may be on their way when a test goes on.
import type { Page, Request } from 'playwright-core';
import { expect } from 'vitest';
import type { TestCloud } from '#cloud-standin/testing';

const unanswered = new WeakMap<Page, Set<Request>>();

export function followRequests(page: Page) {
  if (unanswered.has(page)) return;
  const requests = new Set<Request>();
  unanswered.set(page, requests);
  page.on('request', (request) => request.resourceType() === 'fetch' && requests.add(request));
  page.on('requestfinished', (request) => requests.delete(request));
  page.on('requestfailed', (request) => requests.delete(request));
}

/** Waits for the cloud's answers to all that the page has asked: what a test plays next, or counts, then meets none of it. */
export const allAnswered = (page: Page) => expect.poll(() => unanswered.get(page)?.size).toBe(0);

/** What is played in the cloud from then on meets the back end's requests alone, and none that the page sends by itself. */
export const cutPageOff = (page: Page, cloud: TestCloud) => page.route(`${cloud.url}/**`, (route) => route.abort());

/** Keeps back what the page asks these services of the back end, until the function that it answers is called. */
export async function holdRequests(page: Page, ...services: ('backup' | 'imageGen' | 'settings')[]) {
  await page.evaluate((names) => {
    const released = new Promise((release) => addEventListener('release', release));
    for (const name of names) {
      const invoke = api[name].invoke as (...input: unknown[]) => unknown;
      Object.assign(api[name], { invoke: (...input: unknown[]) => released.then(() => invoke(...input)) });
    }
  }, services);
  return () => page.evaluate(() => dispatchEvent(new Event('release')));
}
