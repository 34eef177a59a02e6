import type { PushEvents } from '../../common/events.js';
import type { AskingWindow } from '../../common/operations.js';

export interface TestWindow extends AskingWindow {
  /** What was pushed to it, in order. */
  pushed: { event: keyof PushEvents; payload: unknown }[];
  closed: boolean;
}

export function createTestWindow(): TestWindow {
  const window: TestWindow = {
    id: 'window',
    kind: 'window',
    pushed: [],
    closed: false,
    push: (event, payload) => void window.pushed.push({ event, payload }),
    ask: () => Promise.reject(new Error('No test expected a question to the page')),
    isClosed: () => window.closed,
    whenPageLeaves: () => () => {},
  };
  return window;
}
