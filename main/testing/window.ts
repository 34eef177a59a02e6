/*
 * Stands in for a window in tests: a pushed event is recorded and then handed, within the same
 * call, to the listeners of that name in the order they were added. Once closed, it neither
 * records nor passes on anything. A question to the page is rejected, open or closed.
 */
import type { PushEvents } from '#common/protocol/events';
import type { AskingWindow } from '#common/protocol/operations';

export interface TestWindow extends AskingWindow {
  /** What was pushed to it, in order. */
  pushed: { event: keyof PushEvents; payload: unknown }[];
  /** Called with every event, so that a test can answer. */
  onPush<Name extends keyof PushEvents>(event: Name, listener: (payload: PushEvents[Name]) => void): void;
  close(): void;
}

export function createTestWindow(): TestWindow {
  let closed = false;
  const listeners: [string, (payload: never) => void][] = [];
  const window: TestWindow = {
    id: 'window',
    kind: 'window',
    pushed: [],
    onPush: (event, listener) => void listeners.push([event, listener]),
    push(event, payload) {
      if (closed) return;
      // Recorded first, so a listener that looks at `pushed` finds its own event there.
      window.pushed.push({ event, payload });
      for (const [name, listener] of listeners) if (name === event) listener(payload as never);
    },
    ask: () => Promise.reject(new Error('No test expected a question to the page')),
    isClosed: () => closed,
    close() {
      closed = true;
    },
  };
  return window;
}
