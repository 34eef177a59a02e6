// The local mirror of a cloud video task, and what became of its video.
import type {
  CloudVideoTask,
  VideoReferenceAsset,
  VideoResult,
  VideoTaskAssets,
  VideoTaskParams,
} from '../cloud/video';

export type VideoDownloadStatus = 'pending' | 'downloading' | 'downloaded' | 'failed' | 'expired' | 'skipped';

export interface VideoGeneration {
  /** The id of the cloud's task */
  id: string;
  cloud_task_id: string;
  task_id: string;
  provider_protocol: string;
  model_id: string;
  model_name: string;
  sku_key: string;
  sku_title: string;
  mode: string;
  duration_seconds: number;
  resolution: string;
  aspect_ratio: string;
  quality: string;
  prompt: string;
  negative_prompt: string;
  reference_assets: VideoReferenceAsset[];
  reference_image_urls: string[];
  reference_video_urls: string[];
  /** The task's state, as the cloud reported it */
  status: string;
  progress: number;
  estimated_credits: number;
  credits_used: number;
  error: string;
  remote_url: string;
  /** The cloud's own copy, which a save prefers */
  storage_url: string;
  cover_url: string;
  /** Relative to the data directory; it stays when the file is gone. */
  local_path: string;
  local_exists: boolean;
  file_size: number;
  mime_type: string;
  download_status: VideoDownloadStatus;
  download_error: string;
  /** Saves that failed */
  download_attempts: number;
  remote_expires_at: string;
  created_at: string;
  completed_at: string;
  downloaded_at: string;
  is_deleted: boolean;
  deleted_at: string;
  updated_at: string;
  /** Empty unless a node of a canvas made the task */
  canvas_project_id: string;
  canvas_node_id: string;
}

/** As much of a cloud task as its reporter knows; the record keeps the rest. */
export interface ReportedVideoTask extends Partial<Omit<CloudVideoTask, 'request_params' | 'input_assets' | 'result'>> {
  request_params?: Partial<VideoTaskParams> | null;
  input_assets?: Partial<VideoTaskAssets> | null;
  result?: Partial<VideoResult> | null;
}

/** The canvas card that has ordered a video */
export interface CardOfVideo {
  canvasProjectId: string;
  canvasNodeId: string;
}

export interface VideoTaskSyncInput extends Partial<CardOfVideo> {
  task: ReportedVideoTask;
  /** What the reporter submitted; it wins over what the task says of itself. */
  referenceAssets?: VideoReferenceAsset[];
  requestParams?: Partial<
    Pick<VideoGeneration, 'mode' | 'duration_seconds' | 'resolution' | 'aspect_ratio' | 'quality'>
  >;
}

export interface VideoListOptions {
  /** From 1 */
  page?: number;
  pageSize?: number;
  search?: string;
  status?: string;
  downloadStatus?: string;
}

export interface VideoSaveResult {
  success: boolean;
  /** The record after the attempt, unless there is none */
  item?: VideoGeneration;
  path?: string;
  error?: string;
}

export interface PendingDownloadReport {
  attempted: number;
  downloaded: number;
  failed: number;
}
