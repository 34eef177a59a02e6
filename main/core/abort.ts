// A cancel is no failure: whoever waits for work learns of it by this one error.

export class AbortedError extends Error {
  override name = 'AbortedError';
  constructor() {
    super('Aborted');
  }
}

/** Ask the caller's signal first: an abort with a reason of its own looks like any failure. */
export function isAbortedError(error: unknown): boolean {
  return [error, causeOf(error)].some(
    (each) =>
      each instanceof Error &&
      (each instanceof AbortedError ||
        each.name === 'AbortError' ||
        (each as NodeJS.ErrnoException).code === 'ABORT_ERR'),
  );
}

export function causeOf(error: unknown): unknown {
  return error instanceof Error ? error.cause : undefined;
}

export function throwIfAborted(signal?: AbortSignal): void {
  if (signal?.aborted) throw new AbortedError();
}

/** Stops waiting as soon as the signal aborts; the work itself may go on, and its outcome is dropped. */
export async function unlessAborted<T>(work: Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return work;
  let stopWaiting = () => {};
  const aborted = new Promise<never>((_, reject) => {
    stopWaiting = () => reject(new AbortedError());
    if (signal.aborted) stopWaiting();
    else signal.addEventListener('abort', stopWaiting, { once: true });
  });
  try {
    return await Promise.race([work, aborted]);
  } finally {
    signal.removeEventListener('abort', stopWaiting);
  }
}
