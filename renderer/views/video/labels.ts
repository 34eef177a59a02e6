// The words in which both video pages speak of tasks, saves and references.
import { UNFINISHED_STATES, type VideoReferenceRole } from '#common/cloud/video';
import { entryOf } from '#common/loose';
import type { VideoDownloadStatus } from '#common/records/videoGeneration';
import { formatTime } from '#shell/format';

/**
 * Keyed by plain strings, since a status may arrive that has no label here; `statusLabel` then
 * shows it as it came.
 */
const STATUS_LABELS: Record<string, string> = {
  pending: '排队中',
  submitting: '提交中',
  submitted: '已提交',
  running: '生成中',
  completed: '已完成',
  failed: '失败',
  canceled: '已取消',
};

const DOWNLOAD_LABELS: Record<VideoDownloadStatus, string> = {
  pending: '等待保存',
  downloading: '保存中',
  downloaded: '已保存',
  failed: '保存失败',
  expired: '云端已过期',
  skipped: '已跳过',
};

const ROLE_LABELS: Record<VideoReferenceRole, string> = {
  reference: '通用参考',
  subject: '主体/角色',
  scene: '场景',
  style: '风格',
  first_frame: '首帧图',
  last_frame: '尾帧图',
};

const ASSET_TYPE_LABELS = { image: '图片', video: '视频', audio: '音频' };

export const statusLabel = (status: string) => entryOf(STATUS_LABELS, status) ?? (status || '-');
/**
 * A missing or empty status reads the same as `pending`; an unknown one is shown raw.
 */
export const downloadStatusLabel = (status?: string) => entryOf(DOWNLOAD_LABELS, status) ?? (status || '等待保存');
/**
 * An unknown or missing role counts as a general reference, so a bare URL without an asset gets a
 * label too.
 */
export const referenceRoleLabel = (role?: string) => entryOf(ROLE_LABELS, role) ?? ROLE_LABELS.reference;
export const assetTypeLabel = (type: string) => entryOf(ASSET_TYPE_LABELS, type) ?? '素材';

/**
 * False for undefined, so callers can pass the status of a task that may not exist.
 */
export function isRunning(status: string | undefined): boolean {
  return UNFINISHED_STATES.some((state) => state === status);
}

/** A finished video is a warning until it is saved. */
export function statusKind(status: string, isSaved: boolean) {
  if (status === 'completed') return isSaved ? 'success' : 'warning';
  if (status === 'failed') return 'error';
  // Everything left over is `info`: the unfinished states and any status unknown here.
  return status === 'canceled' ? 'neutral' : 'info';
}

/** What the user should know about keeping the video; empty where there will be none. */
export function keepingNotice(status: string, isSaved: boolean): string {
  if (isRunning(status)) return '视频生成完成后会自动尝试保存到本地；云端结果通常仅保留 24 小时。';
  // By now the task has ended, so this drops the failed and canceled ones, which leave no video to
  // keep.
  if (status !== 'completed') return '';
  return isSaved
    ? '视频已保存到本地，可直接预览或打开所在文件夹。'
    : '视频已生成但尚未保存到本地。云端视频通常仅 24 小时有效，请及时点击保存视频。';
}

/**
 * A missing time is formatted as empty text, and an empty result becomes a dash.
 */
export const formatDate = (time: string | undefined) => formatTime(time ?? '') || '-';
