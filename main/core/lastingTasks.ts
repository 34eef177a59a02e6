// Tasks with which services go on while the application is closed. They are paid for, so only the service's own word ends
// one: all else leaves it to the next sign-in or start.
import { INTERRUPTED } from '#common/errors';

/** A service that still speaks of a task after so long will never end it. */
const ASKED_FOR_MS = 7 * 24 * 60 * 60_000;

/** The service has said how the task ended: no later question will bring its result. */
export class TaskEnded extends Error {}

/** When the oldest tasks were ordered that are still asked for */
export const askedForSince = () => new Date(Date.now() - ASKED_FOR_MS).toISOString();

/** For a task that was asked for again, and has brought nothing */
export function leaveToNextStart(cause: unknown): never {
  if (cause instanceof TaskEnded) throw cause;
  console.warn('A task is left to the next start:', cause);
  throw new Error(INTERRUPTED);
}
