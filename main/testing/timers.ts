import { onTestFinished, vi } from 'vitest';

/** In this test no limit runs out by itself, however long something takes: `vi.advanceTimersByTime` lets time pass. */
export function holdTimers(): void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
}
