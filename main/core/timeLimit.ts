/**
 * A signal that aborts after a time, for use inside `AbortSignal.any`. Node.js 20 forgets an `AbortSignal.timeout` that
 * only a combined signal holds: it is collected and never fires.
 */
export function timeLimit(ms: number): AbortSignal {
  const controller = new AbortController();
  const message = `Timed out after ${ms} ms`;
  setTimeout(() => controller.abort(new DOMException(message, 'TimeoutError')), ms).unref();
  return controller.signal;
}

export function isTimeLimit(error: unknown): boolean {
  return error instanceof Error && error.name === 'TimeoutError';
}
