// What a record's save state allows.
import { storedFileUrl } from '#common/localFile';
import type { VideoGeneration } from '#common/records/videoGeneration';

/** Empty unless the file is there. */
export function localVideoUrl(record: VideoGeneration | undefined): string {
  return record?.local_exists ? storedFileUrl(record.local_path) : '';
}

/** A task without a record has not been tried yet. */
export function awaitsSave(record: VideoGeneration | undefined): boolean {
  return !record || (!record.local_exists && ['pending', 'failed'].includes(record.download_status));
}
