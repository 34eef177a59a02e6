// Saves the video of a record into the library, asked for or not.
import { statSync } from 'node:fs';
import type { VideoGeneration, VideoSaveResult } from '#common/records/videoGeneration';
import { removeCreationFile } from '#main/canvas/neededFiles';
import { isUnanswered } from '#main/core/http';
import { pushToAllWindows } from '#main/core/windows';
import { getAbsolutePath } from '#main/files/paths';
import { EXPIRED, hasCloudCopyExpired, preferredAddress } from './downloadState';
import { type DownloadChange, getGeneration, updateDownload } from './records';
import { downloadUrlToLibrary, reasonOf, runTransfer } from './transfer';

const NO_RECORD: VideoSaveResult = { success: false, error: '视频记录不存在' };
const LONGEST_ERROR = 1000;

const downloadingIds = new Set<string>();

export function isDownloading(id: string): boolean {
  return downloadingIds.has(id);
}

const saved = (item: VideoGeneration): VideoSaveResult => ({ success: true, item, path: item.local_path });
const failed = (item: VideoGeneration, error: string): VideoSaveResult => ({ success: false, item, error });

function change(record: VideoGeneration, fields: DownloadChange): VideoGeneration {
  updateDownload(record.id, fields);
  const changed = getGeneration(record.id) ?? record;
  pushToAllWindows('videoGen:updated', changed);
  return changed;
}

/** An ordinary failure is an answer, not an error. */
export async function saveGenerationVideo(id: string): Promise<VideoSaveResult> {
  const record = getGeneration(id);
  if (!record) return NO_RECORD;
  if (record.local_exists) return saved(notePresentFile(record));
  if (!preferredAddress(record)) return failed(record, '缺少可下载的视频地址');
  // Before the expiry is looked at: a transfer that began in time may still bring the video.
  if (isDownloading(record.id)) return failed(record, '视频正在保存中');
  if (hasCloudCopyExpired(record)) {
    return failed(change(record, { download_status: 'expired', download_error: EXPIRED }), EXPIRED);
  }
  downloadingIds.add(record.id);
  try {
    const started = change(record, { download_status: 'downloading', download_error: '' });
    return await runTransfer((signal) => transfer(started, signal));
  } finally {
    downloadingIds.delete(record.id);
  }
}

function notePresentFile(record: VideoGeneration): VideoGeneration {
  return change(record, {
    download_status: 'downloaded',
    download_error: '',
    file_size: statSync(getAbsolutePath(record.local_path)).size,
    downloaded_at: record.downloaded_at || new Date().toISOString(),
  });
}

async function transfer(started: VideoGeneration, signal: AbortSignal): Promise<VideoSaveResult> {
  const outcome = await downloadUrlToLibrary(started, signal).catch((error) => ({
    reason: reasonOf(error),
    attempts: isUnanswered(error) ? 0 : 1, // without a network none is used up
  }));
  const record = getGeneration(started.id); // meanwhile it may have been reported again, or deleted
  if ('local_path' in outcome) {
    if (!record) {
      await removeCreationFile(outcome.local_path);
      return NO_RECORD;
    }
    const downloaded_at = new Date().toISOString();
    return saved(change(record, { ...outcome, download_status: 'downloaded', download_error: '', downloaded_at }));
  }
  if (!record) return NO_RECORD;
  if (signal.aborted) return failed(record, '保存已中断'); // no failure of the video: the next pass takes it up again
  const noted = change(record, {
    download_status: 'failed',
    download_error: outcome.reason.slice(0, LONGEST_ERROR),
    download_attempts: record.download_attempts + outcome.attempts,
  });
  return failed(noted, outcome.reason);
}
