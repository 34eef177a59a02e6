// Cutting the subject out of a picture: the user's own segmentation accounts, and the runs.

/** The vendor's hosts by region */
export const MATTING_ENDPOINTS = {
  'cn-shanghai': 'imageseg.cn-shanghai.aliyuncs.com',
  'cn-beijing': 'imageseg.cn-beijing.aliyuncs.com',
};
export const DEFAULT_MATTING_REGION = 'cn-shanghai';
export const DEFAULT_MATTING_ENDPOINT = MATTING_ENDPOINTS[DEFAULT_MATTING_REGION];

/** What the vendor takes, and what the file choosers offer */
export const MATTING_EXTENSIONS = ['png', 'jpg', 'jpeg', 'bmp'];

/** An account as the pages see it: without its secret and its whole key id. */
export interface MattingProviderSummary {
  id: string;
  name: string;
  type: 'aliyun_viapi';
  access_key_id_masked: string;
  endpoint: string;
  region_id: string;
  is_default: boolean;
  remark: string;
  last_test_at: string;
  last_test_status: '' | 'success' | 'failed';
  last_test_message: string;
  created_at: string;
  updated_at: string;
}

export interface MattingProviderInput {
  name: string;
  access_key_id: string;
  access_key_secret: string;
  endpoint?: string;
  region_id?: string;
  is_default?: boolean;
  remark?: string;
}

/** What a service answers for one picture */
export interface MattingCallResult {
  image_url: string;
  request_id: string;
  elapsed_ms: number;
}

export type MattingTestResult = { ok: true; result: MattingCallResult } | { ok: false; error: string };

/** The cloud's relay, paid in credits, or an account of the user's own */
export type MattingSource = 'cloud' | 'custom';

export interface MattingTask {
  id: string;
  source: MattingSource;
  provider_id: string;
  source_image_path: string;
  result_path: string;
  /** For tracing only: such addresses expire. */
  result_url: string;
  status: 'processing' | 'completed' | 'failed';
  error: string;
  /** The service's, for tracing */
  aliyun_request_id: string;
  /** The service's time, without the download */
  elapsed_ms: number;
  canvas_project_id: string;
  canvas_node_id: string;
  created_at: string;
}

export interface MattingSegmentInput {
  localPath: string;
  source: MattingSource;
  /** Needed for "custom" */
  providerId?: string;
  /** With both, the result goes into the project's folder. */
  canvasProjectId?: string;
  canvasNodeId?: string;
  /** On unless false; a canvas node's result is never filed. */
  addToGallery?: boolean;
  /** The id of the run, for who must find its result again when the page that has begun it is gone */
  taskId?: string;
  /** Comes back in the run's events, since the caller learns the task's id only at the end. */
  clientId?: string;
}

export interface MattingSegmentResult {
  taskId: string;
  status: 'completed' | 'failed';
  resultPath?: string;
  resultUrl?: string;
  requestId?: string;
  elapsedMs?: number;
  error?: string;
}

export interface MattingProgressEvent {
  taskId: string;
  clientId?: string;
  phase: 'uploading' | 'downloading' | 'done';
  /** Why the run has failed; only with "done" */
  message?: string;
}
