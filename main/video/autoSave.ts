// Saves finished videos without being asked: soon after a report, and in passes for whatever was left behind.
import { clamp } from '#common/numbers';
import type { PendingDownloadReport } from '#common/records/videoGeneration';
import { registerBackgroundWork } from '#main/core/gate';
import { EXPIRED } from './downloadState';
import { refreshLocalFileStatuses } from './library';
import { expireUnsaved, selectInState, selectWaitingForSave, updateDownload } from './records';
import { isDownloading, saveGenerationVideo } from './save';
import { allowTransfers, haltTransfers, runTransfer } from './transfer';

const QUEUE_DELAY_MS = 1000;
const FIRST_PASS_MS = 10_000;
const PASS_INTERVAL_MS = 5 * 60_000;
const SAVES_PER_PASS = 2;
const MOST_SAVES_PER_PASS = 5;

/** What passes have tried, the last at the end: videos that cannot be reached don't hold the places of others. */
const tried = new Set<string>();
const queued = new Map<string, NodeJS.Timeout>();
let passTimers: NodeJS.Timeout[] = [];

const logFailure = (what: string) => (error: unknown) => console.error(`[VideoGen] ${what} download failed:`, error);

export function queueAutoSave(id: string): void {
  if (queued.has(id) || isDownloading(id)) return;
  const save = () => {
    queued.delete(id);
    saveGenerationVideo(id).catch(logFailure('auto'));
  };
  queued.set(id, setTimeout(save, QUEUE_DELAY_MS).unref());
}

/** A record that says "downloading" without a transfer was cut off by a quit or a crash. */
function recoverStaleDownloads(): void {
  for (const { id } of selectInState('downloading')) {
    if (isDownloading(id)) continue;
    updateDownload(id, { download_status: 'pending', download_error: '上次保存中断，已重新加入待保存队列' });
  }
}

/** One pass: corrects the stored states, then saves a few waiting videos one after another. */
export function saveWaitingVideos(limit = SAVES_PER_PASS): Promise<PendingDownloadReport> {
  return runTransfer(async (signal) => {
    recoverStaleDownloads();
    refreshLocalFileStatuses();
    expireUnsaved(EXPIRED);
    const count = clamp(Math.trunc(Number(limit) || SAVES_PER_PASS), 1, MOST_SAVES_PER_PASS);
    const waiting = selectWaitingForSave(count, [...tried]);
    const report = { attempted: waiting.length, downloaded: 0, failed: 0 };
    for (const { id, local_exists } of waiting) {
      if (signal.aborted) break;
      tried.delete(id);
      tried.add(id);
      // A file that has come back is only noted, so that its record takes no place in later passes.
      const { success } = await saveGenerationVideo(id);
      if (!local_exists) report[success ? 'downloaded' : 'failed'] += 1;
    }
    return report;
  });
}

export function startVideoSaves(): void {
  if (passTimers.length > 0) return;
  allowTransfers();
  const pass = (what: string) => () => void saveWaitingVideos().catch(logFailure(`${what} pending`));
  passTimers = [
    setTimeout(pass('startup'), FIRST_PASS_MS).unref(),
    setInterval(pass('scheduled'), PASS_INTERVAL_MS).unref(),
  ];
}

/** When it has ended, nothing is being written and no partial file is left. */
function stopVideoSaves(): Promise<void> {
  for (const timer of [...passTimers, ...queued.values()]) clearTimeout(timer);
  passTimers = [];
  queued.clear();
  return haltTransfers();
}

/** Called once at start: moves of the data directory and the quit steps stop the saving. */
export function connectVideoSaves(): void {
  registerBackgroundWork({ pause: stopVideoSaves, resume: startVideoSaves });
}
