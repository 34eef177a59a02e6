// What a record becomes when its task is reported again. A report may lack anything; the record then keeps its own.
import { numberOf } from '#common/loose';
import { firstWebAddress, isWebAddress } from '#common/paths';
import type { ReportedVideoTask, VideoGeneration, VideoTaskSyncInput } from '#common/records/videoGeneration';
import { expiryOf, MAX_ATTEMPTS, preferredAddress, REFUSED } from './downloadState';
import { normalizeReferenceAssets, normalizeReferenceUrls } from './references';

/** A text counts when it is not empty. */
const firstText = (...values: unknown[]) => String(values.find(Boolean) ?? '');
/** A number counts as soon as it is reported, 0 too. */
const reportedNumber = (reported: unknown, stored: number) => numberOf(reported ?? stored);
const filledList = <Entry>(reported: Entry[], stored: Entry[]) => (reported.length > 0 ? reported : stored);

export function cloudTaskIdOf(task: ReportedVideoTask | undefined): string {
  return firstText(task?.id, task?.cloud_task_id, task?.task_id);
}

export function mergeTask(stored: VideoGeneration, input: VideoTaskSyncInput, now: string): VideoGeneration {
  const { task } = input;
  const merged = {
    ...stored,
    ...mergeRequest(stored, input),
    ...mergeOutcome(stored, task, now),
    id: stored.id || cloudTaskIdOf(task),
    cloud_task_id: cloudTaskIdOf(task),
    task_id: firstText(task.task_id, stored.task_id),
    canvas_project_id: firstText(input.canvasProjectId, stored.canvas_project_id),
    canvas_node_id: firstText(input.canvasNodeId, stored.canvas_node_id),
    created_at: firstText(task.created_at, stored.created_at, now),
    updated_at: now,
  };
  return { ...merged, ...mergeDownload(stored, merged) };
}

function mergeRequest(stored: VideoGeneration, input: VideoTaskSyncInput) {
  const { task, requestParams: asked } = input;
  const params = task.request_params;
  const assets = normalizeReferenceAssets(input);
  const { images, videos } = normalizeReferenceUrls(task, assets);
  return {
    provider_protocol: firstText(task.provider_protocol, stored.provider_protocol),
    model_id: firstText(task.model_id, stored.model_id),
    model_name: firstText(task.model_name, stored.model_name),
    sku_key: firstText(task.sku_key, stored.sku_key),
    sku_title: firstText(task.sku_title, stored.sku_title),
    prompt: firstText(task.prompt, stored.prompt),
    negative_prompt: firstText(task.negative_prompt, stored.negative_prompt),
    mode: firstText(asked?.mode, params?.mode, stored.mode),
    resolution: firstText(asked?.resolution, params?.resolution, stored.resolution),
    aspect_ratio: firstText(asked?.aspect_ratio, params?.aspect_ratio, stored.aspect_ratio),
    quality: firstText(asked?.quality, params?.quality, stored.quality),
    duration_seconds: numberOf(
      asked?.duration_seconds || params?.duration || task.result?.duration_seconds || stored.duration_seconds,
    ),
    reference_assets: filledList(assets, stored.reference_assets),
    reference_image_urls: filledList(images, stored.reference_image_urls),
    reference_video_urls: filledList(videos, stored.reference_video_urls),
  };
}

function mergeOutcome(stored: VideoGeneration, task: ReportedVideoTask, now: string) {
  const { result } = task;
  const status = firstText(task.status, stored.status, 'pending');
  return {
    status,
    completed_at: status === 'completed' ? firstText(task.completed_at, stored.completed_at, now) : stored.completed_at,
    progress: reportedNumber(task.progress, stored.progress),
    estimated_credits: reportedNumber(task.estimated_credits, stored.estimated_credits),
    credits_used: reportedNumber(task.credits_used, stored.credits_used),
    error: firstText(task.error_message, task.error, stored.error),
    remote_url: firstWebAddress(
      result?.remote_url,
      !isWebAddress(result?.storage_url) && result?.video_url,
      stored.remote_url,
    ),
    storage_url: firstWebAddress(result?.storage_url, stored.storage_url),
    cover_url: firstWebAddress(result?.cover_url, stored.cover_url),
    file_size: reportedNumber(result?.file_size, stored.file_size),
    mime_type: firstText(result?.mime_type, stored.mime_type),
  };
}

/** Where a file lies. Its query may be a signature that is new in every report. */
const placeOf = (record: VideoGeneration) => preferredAddress(record).split('?')[0];

/** Another place is another file in the cloud: it has its own expiry, and earlier failures say nothing about it. */
function mergeDownload(stored: VideoGeneration, merged: VideoGeneration): Partial<VideoGeneration> {
  const [before, place] = [placeOf(stored), placeOf(merged)];
  const change: Partial<VideoGeneration> = {};
  if (merged.status === 'completed' && place && (place !== before || !stored.remote_expires_at)) {
    change.remote_expires_at = expiryOf(merged.completed_at);
  }
  if (stored.local_exists) return { ...change, download_status: 'downloaded' };
  if (!before || preferredAddress(merged) === preferredAddress(stored)) return change;
  if (place !== before) return { ...change, download_status: 'pending', download_error: '', download_attempts: 0 };
  // An expired signature may be why the storage refuses: a new one gives the next pass one more attempt. After other
  // failures each attempt may fetch most of the video, all day long.
  if (!stored.download_error.startsWith(REFUSED)) return change;
  return { ...change, download_attempts: Math.min(stored.download_attempts, MAX_ATTEMPTS - 1) };
}
