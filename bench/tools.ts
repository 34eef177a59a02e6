import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { type SignedIn, startSignedIn } from '#e2e/signedIn';
import { provideSeeders } from '#main/core/store/database';
import { runSeeders } from '#main/seeders';

let folder: string | undefined;

/** All measurements of a run share one store, which is gone afterwards. Answers its folder. */
export function useTemporaryStore(): string {
  folder ??= mkdtempSync(join(tmpdir(), 'trellisk-bench-'));
  process.env.TRELLISK_USER_DATA = folder;
  provideSeeders(runSeeders);
  return folder;
}

/** The middle one; an odd number of them has it. */
export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN;
}

function timeOf(run: () => void): number {
  const start = performance.now();
  run();
  return performance.now() - start;
}

/** Runs something several times and answers the middle duration in milliseconds. */
export function medianTime(times: number, run: () => void): number {
  return median(Array.from({ length: times }, () => timeOf(run)));
}

/** The shortest times of two runs that take turns, so that whatever else the machine does slows both down. */
export function compareTimes(times: number, run: () => void, referenceRun: () => void) {
  const rounds = Array.from({ length: times }, () => [timeOf(run), timeOf(referenceRun)] as const);
  return {
    value: Math.min(...rounds.map(([time]) => time)),
    reference: Math.min(...rounds.map(([, time]) => time)),
    unit: 'ms',
  };
}

/** The browser tells only of tasks above 50 ms, so 0 stands for none of those. */
export async function longestTaskOf(page: Page, work: () => Promise<unknown>) {
  const durations = await page.evaluateHandle(() => {
    const seen = [0];
    new PerformanceObserver((list) => seen.push(...list.getEntries().map(({ duration }) => duration))).observe({
      type: 'longtask',
    });
    return seen;
  });
  await work();
  return Math.max(...(await durations.jsonValue()));
}

export async function longestBlock(run: () => Promise<unknown>): Promise<number> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await setTimeout(10); // it counts from its first tick, and a block ends with the next
  await run();
  await setTimeout(10);
  delay.disable();
  return delay.max / 1e6;
}

/** How long work that has to be waited for takes, in milliseconds */
export async function durationOf(run: () => unknown): Promise<number> {
  const start = performance.now();
  await run();
  return performance.now() - start;
}

export async function inApplication<Result>(run: (running: SignedIn) => Promise<Result>): Promise<Result> {
  const running = await startSignedIn({ dialogs: [] });
  return run(running).finally(running.stop);
}
