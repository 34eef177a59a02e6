// Finding and deleting the videos of the library.
import { numberOf } from '#common/loose';
import { clamp } from '#common/numbers';
import type { VideoGeneration, VideoListOptions } from '#common/records/videoGeneration';
import { removeCreationFile } from '#main/canvas/neededFiles';
import { getDatabase } from '#main/core/store/database';
import { pushToAllWindows } from '#main/core/windows';
import { hasCloudCopyExpired } from './downloadState';
import {
  type DownloadChange,
  findGeneration,
  isSavedAt,
  markDeleted,
  selectDeletedIds,
  selectInState,
  selectPage,
  updateDownload,
} from './records';

const VANISHED: DownloadChange = { download_status: 'pending', download_error: '本地视频文件不存在，等待重新保存' };
const LOST: DownloadChange = { download_status: 'expired', download_error: '云端视频已超过有效期，且本地文件不存在' };

/** Notes which saved videos were removed outside the application. */
export function refreshLocalFileStatuses(): void {
  // The disk is looked at before the transaction opens, which then holds only the writes. A record
  // without a path is passed over, as there is no file to miss.
  const vanished = selectInState('downloaded').filter(({ local_path }) => local_path && !isSavedAt(local_path));
  getDatabase().transaction(() => {
    for (const record of vanished) updateDownload(record.id, hasCloudCopyExpired(record) ? LOST : VANISHED);
  })();
}

/** The newest first */
export function listGenerations(options?: VideoListOptions): { items: VideoGeneration[]; total: number } {
  // Has to come before the selection: the filter by download state reads stored states, and a
  // video whose file was just removed would still be found under "downloaded".
  refreshLocalFileStatuses();
  // Pages count from 1, and 0 or less becomes 1. A size of 0 falls back to 20, and 250 is cut to
  // 100.
  const page = Math.max(1, Math.trunc(numberOf(options?.page)));
  const pageSize = clamp(Math.trunc(numberOf(options?.pageSize) || 20), 1, 100);
  const filter = {
    search: options?.search?.trim() ?? '',
    status: options?.status?.trim() ?? '',
    downloadStatus: options?.downloadStatus?.trim() ?? '',
  };
  return selectPage(filter, pageSize, (page - 1) * pageSize);
}

/** Those of the ids whose record the user has deleted. */
export function getDeletedGenerationIds(ids: string[]): string[] {
  // An answer for anything but a list is empty; null entries become empty texts and drop out.
  const asked = Array.isArray(ids) ? ids.map((id) => String(id ?? '').trim()) : [];
  return selectDeletedIds([...new Set(asked.filter(Boolean))]);
}

export async function deleteGeneration(id: string, deleteFile = false): Promise<boolean> {
  const record = findGeneration(id);
  if (!record) return false;
  // Marked before the file goes: if the removal fails, the call rejects, but the record is already
  // deleted and the pages know it.
  markDeleted(record.id);
  pushToAllWindows('videoGen:deleted', { id: record.id });
  if (deleteFile && record.local_exists) await removeCreationFile(record.local_path);
  return true;
}
