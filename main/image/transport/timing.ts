import { setTimeout as pause } from 'node:timers/promises';

/** The clock, the pauses and the time limits of one run. */
export interface Timing {
  now(): number;
  pause(ms: number): Promise<unknown>;
  slotWaitMs: number;
  /** Most services draw before they answer: giving up early would lose what is paid for. */
  answerMs: number;
  /** For DuoMi, which always answers with a task. */
  submitMs: number;
  referenceMs: number;
  downloadMs: number;
  pollIntervalMs: number;
  pollTimeoutMs: number;
  maxWaitMs: number;
}

export const IMAGE_TIMING: Timing = {
  now: () => performance.now(),
  pause,
  slotWaitMs: 600_000,
  answerMs: 900_000,
  submitMs: 60_000,
  referenceMs: 30_000,
  downloadMs: 180_000,
  pollIntervalMs: 3000,
  pollTimeoutMs: 30_000,
  maxWaitMs: 900_000,
};
