// The windows that are open, for what concerns all of them.
import type { PushEvents } from '#common/protocol/events';
import type { AskingWindow } from '#common/protocol/operations';

const windows = new Set<AskingWindow>();
let tellOpened = () => {};
/** For work that must not hold up the start, however long a slow machine takes to bring up the browser. */
export const firstWindowOpened = new Promise<void>((resolve) => {
  tellOpened = resolve;
});

export function registerWindow(window: AskingWindow): void {
  windows.add(window);
  tellOpened();
}

export function hasOpenWindow(): boolean {
  return [...windows].some((window) => !window.isClosed());
}

export function pushToAllWindows<Name extends keyof PushEvents>(event: Name, payload: PushEvents[Name]): void {
  for (const window of windows) {
    if (window.isClosed()) windows.delete(window);
    else window.push(event, payload);
  }
}
