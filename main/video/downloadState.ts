// Rules about the way of a video from the cloud to the disk.
import type { VideoDownloadStatus, VideoGeneration } from '#common/records/videoGeneration';

/** After the storage has failed so often only the user tries again. */
export const MAX_ATTEMPTS = 5;

export const EXPIRED = '云端视频已超过有效期，无法自动保存';

/** How the reason begins where the storage refuses an address. The status follows. */
export const REFUSED = '下载失败 HTTP';

export function preferredAddress(record: Pick<VideoGeneration, 'storage_url' | 'remote_url'>): string {
  return record.storage_url || record.remote_url;
}

export function hasCloudCopyExpired(record: Pick<VideoGeneration, 'remote_expires_at'>): boolean {
  return Date.parse(record.remote_expires_at) <= Date.now();
}

/** The same time by the local clock on the next day. */
export function expiryOf(completedAt: string): string {
  const time = new Date(Date.parse(completedAt) || Date.now());
  time.setDate(time.getDate() + 1);
  return time.toISOString();
}

/** The stored state, corrected by what has happened since: the file may be gone, and the cloud's copy too. */
export function currentDownloadStatus(record: VideoGeneration): VideoDownloadStatus {
  const stored = record.download_status || 'pending';
  if (record.local_exists || stored === 'downloading' || stored === 'skipped') return stored;
  if (hasCloudCopyExpired(record)) return 'expired';
  return stored === 'downloaded' ? 'pending' : stored;
}

/** Whether a report starts a save. After a failure none does: they come every few seconds, and would use up its attempts. */
export function shouldAutoSave(record: VideoGeneration): boolean {
  return (
    record.status === 'completed' &&
    preferredAddress(record) !== '' &&
    !record.local_exists &&
    record.download_status === 'pending' &&
    record.download_attempts < MAX_ATTEMPTS &&
    !hasCloudCopyExpired(record)
  );
}
