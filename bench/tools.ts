import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** All measurements of a run share one store, which is gone afterwards. Answers its folder. */
export function useTemporaryStore(): string {
  const shared = process.env.TRELLISK_USER_DATA;
  if (shared) return shared;
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-bench-'));
  process.env.TRELLISK_USER_DATA = folder;
  process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** Runs something several times and answers the middle duration in milliseconds. */
export function medianTime(times: number, run: () => void): number {
  const durations = Array.from({ length: times }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  return durations.sort((a, b) => a - b)[times >> 1] ?? Number.NaN;
}
