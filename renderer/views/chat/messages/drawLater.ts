// Long drawing is done step by step in short tasks, with room for frames and input between them.
import { nextTick } from 'vue';

const SLICE_MS = 6;

const jobs: Iterator<void>[] = [];
let isRunning = false;

/** The latest job goes first: what was asked for last is what the user looks at. */
export function drawLater(job: Iterator<void>) {
  jobs.push(job);
  if (isRunning) return;
  isRunning = true;
  setTimeout(runSlice);
}

async function runSlice() {
  const until = performance.now() + SLICE_MS;
  while (jobs.length && performance.now() < until) {
    const job = jobs[jobs.length - 1] as Iterator<void>;
    if (job.next().done) jobs.splice(jobs.indexOf(job), 1);
    await nextTick(); // what a step has changed is drawn now, and counts
  }
  isRunning = jobs.length > 0;
  if (isRunning) setTimeout(runSlice);
}
