// The windows that are open, for what concerns all of them or none in particular.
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

/** In the order in which they were opened. */
function openWindows(): AskingWindow[] {
  for (const window of windows) if (window.isClosed()) windows.delete(window);
  return [...windows];
}

export function firstWindow(): AskingWindow | undefined {
  return openWindows()[0];
}

export function pushToAllWindows<Name extends keyof PushEvents>(event: Name, payload: PushEvents[Name]): void {
  for (const window of openWindows()) window.push(event, payload);
}
