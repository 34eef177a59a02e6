// When the balances are asked for again: after paid work, when the window comes back, and while it is looked at.
import { getCloudToken } from '../cloud/token';

const THROTTLE_MS = 5_000;
const STALE_MS = 30_000;
const POLL_MS = 60_000;

const ignore = () => {};

export function createBalanceRefresh(load: () => Promise<void>) {
  let loadedAt = 0;
  let running: Promise<void> | undefined;
  let deferred: ReturnType<typeof setTimeout> | undefined;
  let automatic: AbortController | undefined;

  function run(): Promise<void> {
    if (running) return running;
    const started = load().finally(() => {
      if (running === started) running = undefined;
    });
    running = started;
    return started;
  }

  /** Calls within 5 s of the last load share one refresh at the end of that time. */
  function refresh(force = false): Promise<void> {
    if (!getCloudToken()) return Promise.resolve();
    const wait = loadedAt + THROTTLE_MS - Date.now();
    if (force || wait <= 0) return run();
    deferred ??= setTimeout(() => {
      deferred = undefined;
      run().catch(ignore);
    }, wait);
    return running ?? Promise.resolve();
  }

  function start() {
    if (automatic) return;
    automatic = new AbortController();
    const { signal } = automatic;
    const refreshWhenStale = () => {
      if (!document.hidden && Date.now() - loadedAt >= STALE_MS) refresh(true).catch(ignore);
    };
    window.addEventListener('focus', refreshWhenStale, { signal });
    window.addEventListener('online', refreshWhenStale, { signal });
    document.addEventListener('visibilitychange', refreshWhenStale, { signal });
    const poll = setInterval(() => {
      if (!document.hidden) refresh().catch(ignore);
    }, POLL_MS);
    signal.addEventListener('abort', () => clearInterval(poll));
  }

  function stop() {
    automatic?.abort();
    automatic = undefined;
    clearTimeout(deferred);
    deferred = undefined;
    running = undefined; // it still completes, for nobody
  }

  function noteLoaded() {
    loadedAt = Date.now();
  }

  return { refresh, start, stop, noteLoaded };
}
