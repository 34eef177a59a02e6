// Finding and deleting the videos of the library.

import { rmSync } from 'node:fs';
import { numberOf } from '#common/loose';
import { clamp } from '#common/numbers';
import type { VideoGeneration, VideoListOptions } from '#common/records/videoGeneration';
import { getDataDir } from '#main/core/installation/dataDir';
import { isPathUnder } from '#main/core/paths';
import { getDatabase } from '#main/core/store/database';
import { pushToAllWindows } from '#main/core/windows';
import { getAbsolutePath } from '#main/files/paths';
import { hasCloudCopyExpired } from './downloadState';
import {
  type DownloadChange,
  findGeneration,
  isSavedAt,
  markDeleted,
  selectDeletedIds,
  selectInState,
  selectOfCanvasNode,
  selectPage,
  updateDownload,
} from './records';

const VANISHED: DownloadChange = { download_status: 'pending', download_error: '本地视频文件不存在，等待重新保存' };
const LOST: DownloadChange = { download_status: 'expired', download_error: '云端视频已超过有效期，且本地文件不存在' };

/** Notes which saved videos were removed outside the application. */
export function refreshLocalFileStatuses(): void {
  const vanished = selectInState('downloaded').filter(({ local_path }) => local_path && !isSavedAt(local_path));
  getDatabase().transaction(() => {
    for (const record of vanished) updateDownload(record.id, hasCloudCopyExpired(record) ? LOST : VANISHED);
  })();
}

/** The newest first */
export function listGenerations(options?: VideoListOptions): { items: VideoGeneration[]; total: number } {
  refreshLocalFileStatuses();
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
  const asked = Array.isArray(ids) ? ids.map((id) => String(id ?? '').trim()) : [];
  return selectDeletedIds([...new Set(asked.filter(Boolean))]);
}

export function deleteGeneration(id: string, deleteFile = false): boolean {
  const record = findGeneration(id);
  if (!record) return false;
  if (deleteFile && record.local_exists) removeSavedFile(record.local_path);
  markDeleted(record.id);
  pushToAllWindows('videoGen:deleted', { id: record.id });
  return true;
}

/** Answers how many records went. Their files are the node's, which the canvas removes itself. */
export function deleteGenerationsByCanvasNode(canvasProjectId: string, canvasNodeId: string): number {
  if (!canvasProjectId || !canvasNodeId) return 0;
  return selectOfCanvasNode(canvasProjectId, canvasNodeId).filter(({ id }) => deleteGeneration(id)).length;
}

/** Nothing outside the data directory is ours to remove, and a file that cannot go keeps no record. */
export function removeSavedFile(localPath: string): void {
  const path = getAbsolutePath(localPath);
  try {
    if (isPathUnder(path, getDataDir())) rmSync(path, { force: true });
  } catch (error) {
    console.warn('[VideoGen] could not remove a video file:', error);
  }
}
