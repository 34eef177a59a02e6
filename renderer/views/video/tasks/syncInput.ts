// What the page tells the back end about a task.
import type { CloudVideoTask, VideoTaskRequest } from '#common/cloud/video';
import type { ReportedVideoTask, VideoTaskSyncInput } from '#common/records/videoGeneration';

const TASK_FIELDS = [
  ...(['id', 'task_id', 'provider_protocol', 'model_id', 'model_name', 'sku_key', 'sku_title', 'status'] as const),
  ...(['progress', 'prompt', 'negative_prompt', 'estimated_credits', 'credits_used'] as const),
  ...(['error_message', 'created_at'] as const),
];
const RESULT_FIELDS = ['video_url', 'remote_url', 'storage_url', 'cover_url', 'file_size'] as const;

function pick<Source, Field extends keyof Source>(source: Source, fields: readonly Field[]) {
  return Object.fromEntries(fields.map((field) => [field, source[field]])) as Pick<Source, Field>;
}

const listIn = <Entry>(list: Entry[] | string) => (Array.isArray(list) ? list : []);

/** Without the cloud's time of completion: the day for saving a video counts from when it was first seen finished. */
function plainVideoTask(task: CloudVideoTask): ReportedVideoTask {
  const { result, input_assets: given, request_params } = task;
  return {
    ...pick(task, TASK_FIELDS),
    result: result && pick(result, RESULT_FIELDS),
    input_assets: given && {
      assets: listIn(given.assets),
      images: listIn(given.images),
      videos: listIn(given.videos),
      notes: given.notes ?? '',
    },
    request_params,
  };
}

/** `request` fills in what the cloud leaves out; it is given only by whoever has just made the task with it. */
export function buildSyncPayload(task: CloudVideoTask, request?: VideoTaskRequest): VideoTaskSyncInput {
  const params = task.request_params;
  return {
    task: plainVideoTask(task),
    referenceAssets: request?.reference_assets,
    requestParams: {
      mode: params?.mode || request?.mode || '',
      duration_seconds: params?.duration || params?.duration_seconds || request?.duration_seconds || 0,
      resolution: params?.resolution || request?.resolution || '',
      aspect_ratio: params?.aspect_ratio || request?.aspect_ratio || '',
      quality: params?.quality || request?.quality || '',
    },
  };
}
