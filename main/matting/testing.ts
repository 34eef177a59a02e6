// For tests that let the services' pauses pass at once: vi.mock('node:timers/promises', () => import('./testing')).
import { vi } from 'vitest';

/** The clock moves on by the pause. */
export async function setTimeout(ms: number) {
  vi.setSystemTime(Date.now() + ms);
}
