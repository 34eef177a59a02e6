// What both sides must agree on about an operation: its arguments and result, seen from the page.
import type { PushEvents } from './events';

/** What the back end can ask of a page itself. */
export interface PageServices {
  /** A text prompt; null when the user cancels it. */
  prompt(text: string, proposed: string): string | null;
  writeClipboardImage(png: Uint8Array): Promise<void>;
}

/** The window whose page asked. It outlives the page's connection: after a reload the same window is still there. */
export interface AskingWindow {
  readonly id: string;
  /** `tab`: an ordinary browser shows the pages, and nothing that needs the window works. */
  readonly kind: 'window' | 'tab';
  /** Sends an event to this window's page. Dropped without failing once the window is gone. */
  push<Name extends keyof PushEvents>(event: Name, payload: PushEvents[Name]): void;
  ask<Name extends keyof PageServices>(
    service: Name,
    ...args: Parameters<PageServices[Name]>
  ): Promise<Awaited<ReturnType<PageServices[Name]>>>;
  isClosed(): boolean;
}

declare const needsWindow: unique symbol;
export interface WithWindow<Args extends unknown[], Result> {
  (window: AskingWindow, ...args: Args): Result;
  [needsWindow]: true;
}

const windowOperations = new WeakSet<object>();

/** Marks an operation that needs the asking window; the page's type does not show that argument. */
export function withWindow<Args extends unknown[], Result>(run: (window: AskingWindow, ...args: Args) => Result) {
  const marked = (window: AskingWindow, ...args: Args) => run(window, ...args);
  windowOperations.add(marked);
  return marked as WithWindow<Args, Result>;
}

export function isWindowOperation(operation: object): boolean {
  return windowOperations.has(operation);
}

export type Operation = (...args: never[]) => unknown;
export type PageArgs<F> =
  F extends WithWindow<infer A, unknown> ? A : F extends (...args: infer A) => unknown ? A : never;
type PageResult<F> = F extends (...args: never[]) => infer R ? Awaited<R> : never;
export type PageCall<F> = (...args: PageArgs<F>) => Promise<PageResult<F>>;

export interface Group<Operations> {
  invoke<Name extends keyof Operations & string>(
    operation: Name,
    ...args: PageArgs<Operations[Name]>
  ): Promise<PageResult<Operations[Name]>>;
}
