// Records of the cloud's video service.

/** One price. The first one that fits the choice is billed; an empty text or 0 fits every choice. */
export interface VideoSku {
  sku_key: string;
  mode: string;
  duration_seconds: number;
  resolution: string;
  aspect_ratio: string;
  quality?: string;
  credit_cost: number;
}

export interface VideoCatalogModel {
  model_id: string;
  display_name: string;
  provider_protocol: string;
  /** 0: no limit. */
  max_reference_images: number;
  skus: VideoSku[];
  supported_modes: string[];
  supported_durations: number[];
  supported_resolutions: string[];
  supported_aspect_ratios: string[];
}

export interface VideoCatalog {
  enabled: boolean;
  models: VideoCatalogModel[];
}

export type VideoAssetType = 'image' | 'video' | 'audio';

/** The answer to an uploaded reference. */
export interface UploadedVideoAsset {
  id: string | number;
  asset_type: VideoAssetType;
  original_name: string;
  url: string;
  /** Read where `url` is absent */
  storage_url?: string;
  metadata?: { original_name?: string };
}

export type VideoReferenceRole = 'reference' | 'subject' | 'scene' | 'style' | 'first_frame' | 'last_frame';

/** A reference of a submission. */
export interface VideoReferenceAsset {
  asset_type: VideoAssetType;
  url: string;
  role: VideoReferenceRole;
  /** From 1, over all kinds */
  index: number;
  id?: string | number;
  original_name?: string;
  label?: string;
}

export interface VideoTaskRequest {
  sku_key: string;
  prompt: string;
  mode: string;
  duration_seconds: number;
  resolution: string;
  aspect_ratio: string;
  negative_prompt?: string;
  quality?: string;
  reference_assets?: VideoReferenceAsset[];
  reference_image_urls?: string[];
  reference_video_urls?: string[];
  reference_audio_urls?: string[];
  reference_asset_notes?: string;
}

/** The states of a task that goes on */
export const UNFINISHED_STATES = ['pending', 'submitting', 'submitted', 'running'] as const;
export type VideoTaskStatus = (typeof UNFINISHED_STATES)[number] | 'completed' | 'failed' | 'canceled';

export interface VideoResult {
  video_url: string;
  /** What gets downloaded. */
  storage_url: string;
  /** The address at the service that made the video */
  remote_url?: string;
  cover_url: string;
  file_size: number;
  mime_type: string;
  duration_seconds: number;
}

export interface VideoTaskParams {
  mode: string;
  duration: number;
  /** Read where `duration` is absent */
  duration_seconds?: number;
  resolution: string;
  aspect_ratio: string;
  quality: string;
}

/** The references that a task was submitted with. Each list may come as its JSON text. */
export interface VideoTaskAssets {
  assets: VideoReferenceAsset[] | string;
  images: string[] | string;
  videos: string[] | string;
  reference_images?: string[] | string;
  reference_videos?: string[] | string;
  notes: string;
}

export interface CloudVideoTask {
  id: string;
  cloud_task_id?: string;
  task_id: string;
  provider_protocol: string;
  model_id: string;
  model_name: string;
  sku_key: string;
  sku_title: string;
  status: VideoTaskStatus;
  /** 0 to 100. */
  progress: number;
  prompt: string;
  negative_prompt: string;
  estimated_credits: number;
  credits_used: number;
  /** Empty unless failed. */
  error_message: string;
  /** Read where `error_message` is empty */
  error?: string;
  created_at: string;
  completed_at?: string;
  request_params: VideoTaskParams | null;
  input_assets: VideoTaskAssets | null;
  reference_image_urls?: string[];
  reference_video_urls?: string[];
  result: VideoResult | null;
}
