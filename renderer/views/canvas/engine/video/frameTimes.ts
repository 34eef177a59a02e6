import { numberOf } from '#common/loose';
import { clamp } from '#common/numbers';

export interface FrameOptions {
  /** "first_last", "interval", or else evenly spaced */
  mode?: string;
  count?: number;
  intervalSec?: number;
  maxFrames: number;
}

/** In seconds. They keep a margin from both ends, where many videos are black. */
export function computeTimes(duration: number, { mode, count, intervalSec, maxFrames }: FrameOptions): number[] {
  if (!(duration > 0)) return [0];
  const first = Math.min(0.1, duration * 0.01);
  const last = duration - first;
  if (mode === 'first_last') return [first, last];
  if (mode === 'interval') {
    const step = Math.max(0.2, numberOf(intervalSec) || 2);
    const times = Array.from({ length: maxFrames }, (_, index) => first + index * step);
    return times.filter((time) => time < duration).map((time) => Math.min(time, last));
  }
  const length = clamp(Math.round(numberOf(count) || 4), 1, maxFrames);
  if (length === 1) return [duration / 2];
  return Array.from({ length }, (_, index) => first + ((last - first) * index) / (length - 1));
}
