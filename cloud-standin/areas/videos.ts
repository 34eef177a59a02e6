// Videos: the catalogue with its prices, uploaded references, and tasks.
import type {
  CloudVideoTask,
  UploadedVideoAsset,
  VideoCatalog,
  VideoCatalogModel,
  VideoReferenceAsset,
  VideoResult,
  VideoSku,
  VideoTaskRequest,
  VideoTaskStatus,
} from '#common/cloud/video';
import type { Account } from '../accounts';
import { drawnPath } from '../files/addresses';
import { keepUpload, readVideo } from '../files/files';
import type { Call, Routes } from '../http/call';
import { Refusal } from '../http/errors';
import {
  badField,
  type Check,
  isFile,
  isNumber,
  isRecord,
  isText,
  listOf,
  oneOf,
  optional,
  readFields,
} from '../http/fields';
import { pageOf } from '../http/lists';
import { newId } from '../ids';
import type { Seed } from '../state';
import { isFinal, setTask, stageOf, startTask, type Task } from '../tasks';
import { holdBalance } from '../wallet';
import { countersOf } from './account';
import { accountOf, forSignedIn } from './signIn';

const MAX_REFERENCE_MB = 100;
const MINUTE_MS = 60_000;

/**
 * A task holds on to the model and price row it was ordered with, so describeTask needs no lookup
 * in the catalogue and still works when the catalogue no longer lists them.
 */
interface VideoTask extends Task {
  kind: 'video';
  model: VideoCatalogModel;
  sku: VideoSku;
  request: VideoTaskRequest;
}

/**
 * Builds one price row, with a key made of the parts that aren't empty or 0. Text to video for 5
 * seconds at 720p gives "seedance-lite-text_to_video-5-720p", while the row of grok-clip is just
 * "grok-clip-standard". Keys must be unique across all models, because submitTask finds both model
 * and row by the key alone.
 */
function skuOf(model: string, mode: string, seconds: number, resolution: string, cost: number): VideoSku {
  const key = [model, mode, seconds || '', resolution].filter(Boolean).join('-');
  const aspect_ratio = resolution ? '16:9' : '';
  return { sku_key: key, mode, duration_seconds: seconds, resolution, aspect_ratio, credit_cost: cost };
}

/**
 * The models differ in what their price depends on: mode, seconds and resolution for the first,
 * seconds alone for the second, and one flat price for the third. An empty field in a row means
 * that the price doesn't depend on it. The empty seed leaves videos enabled but offers no models,
 * unlike the answer of getCatalog to an account without the right.
 */
export function seedVideoCatalog(seed: Seed): VideoCatalog {
  if (seed === 'empty') return { enabled: true, models: [] };
  return {
    enabled: true,
    models: [
      {
        model_id: 'seedance-lite',
        display_name: 'Seedance Lite',
        provider_protocol: 'seedance',
        max_reference_images: 0,
        skus: [
          skuOf('seedance-lite', 'text_to_video', 5, '720p', 10),
          skuOf('seedance-lite', 'text_to_video', 10, '720p', 18),
          skuOf('seedance-lite', 'image_to_video', 5, '720p', 12),
          skuOf('seedance-lite', 'first_last_frame', 5, '1080p', 20),
        ],
        supported_modes: ['text_to_video', 'image_to_video', 'first_last_frame'],
        supported_durations: [5, 10],
        supported_resolutions: ['720p', '1080p'],
        supported_aspect_ratios: ['16:9'],
      },
      {
        model_id: 'veo-fast',
        display_name: 'Veo Fast',
        provider_protocol: 'veo',
        max_reference_images: 3,
        skus: [skuOf('veo-fast', '', 4, '', 15), skuOf('veo-fast', '', 8, '', 28)],
        supported_modes: ['text_to_video', 'image_to_video', 'first_last_frame'],
        supported_durations: [4, 8],
        supported_resolutions: ['720p', '1080p'],
        supported_aspect_ratios: ['16:9', '9:16'],
      },
      {
        model_id: 'grok-clip',
        display_name: 'Grok Clip',
        provider_protocol: 'grok',
        max_reference_images: 1,
        skus: [skuOf('grok-clip', 'standard', 0, '', 8)],
        supported_modes: ['standard'],
        supported_durations: [6, 10],
        supported_resolutions: ['480p'],
        supported_aspect_ratios: ['1:1', '16:9'],
      },
    ],
  };
}

/** One task of each kind that the pages tell apart. They were paid for before the start. */
export function seedVideoTasks(seed: Seed, account: Account): [string, VideoTask][] {
  // The seeded tasks all use the first row of the first model. With the empty seed there is no
  // model, so there are no tasks either.
  const [model] = seedVideoCatalog(seed).models;
  const sku = model?.skus[0];
  if (!model || !sku) return [];
  // Newest first; the ids count down from that, so the running task is vid-4 and the oldest is
  // vid-1.
  const rows: [status: VideoTaskStatus, prompt: string, minutesAgo: number, more?: Partial<Task>][] = [
    ['running', '无人机掠过晨雾中的茶山，镜头缓缓抬升', 2, { progress: 45 }],
    ['completed', '日落时分的海边公路，一辆红色敞篷车驶向远方', 90],
    ['failed', '宇航员在月球上弹吉他，地球在身后升起', 200, { error: '上游模型返回错误' }],
    ['canceled', '雨夜的霓虹街道，行人撑着透明雨伞', 1500],
  ];
  return rows.map(([status, prompt, minutesAgo, more], index) => {
    const id = `vid-${rows.length - index}`;
    const startedAt = Date.now() - minutesAgo * MINUTE_MS;
    // The price row already has the mode, seconds, resolution and aspect ratio that a request
    // needs, so only the prompt is added.
    const request = { ...sku, prompt };
    // Finished tasks are shown as having taken one minute. The running one has no end yet.
    const endedAt = status === 'running' ? undefined : startedAt + MINUTE_MS;
    // A hold of 0 that doesn't come from holdBalance, so seeding leaves the account's balance as
    // it is. The pages still show the real price, since describeTask reads it from the price row.
    const hold = { type: 'credit' as const, amount: 0 };
    const task: Task = { id, kind: 'video', account, hold, remark: '', startedAt, endedAt, status, isSeeded: true };
    // The extras of the row, progress or error, go over the plain task. The kind is repeated after
    // them because their type would allow other kinds.
    return [id, { ...task, ...more, kind: 'video', model, sku, request }];
  });
}

/**
 * The address is derived from the task id and nothing is stored for it. The size is that of the
 * file readVideo returns, which is the same call for every task, and the length is the one
 * requested, not one measured. Only describeTask calls this, for completed tasks.
 */
async function resultOf(call: Call, { id, request }: VideoTask): Promise<VideoResult> {
  const url = `/files/videos/${id}.mp4`;
  return call.withAddresses({
    video_url: url,
    storage_url: url,
    cover_url: drawnPath(request.prompt, 640, 360),
    file_size: (await readVideo()).length,
    mime_type: 'video/mp4',
    duration_seconds: request.duration_seconds,
  });
}

/**
 * The one form in which tasks go to the client, shared by submitting, listing, asking and
 * canceling.
 */
async function describeTask(call: Call, task: VideoTask): Promise<CloudVideoTask> {
  const { id, model, sku, request } = task;
  // Status and progress come from stageOf and not from the task itself. The credits, error and
  // result below must all use this status, or the answer would contradict itself.
  const { status, progress } = stageOf(call.state, task);
  const assets = request.reference_assets ?? [];
  // A list of addresses in the request wins, even an empty one; only when it is missing are they
  // gathered from the assets of that type. With one image and one video asset and no lists, images
  // and videos get one address each.
  const addressesOf = (type: string, given: string[] | undefined) =>
    given ?? assets.filter((asset) => asset.asset_type === type).map(({ url }) => url);
  // Credits count as used only once the task is completed, so failed and canceled ones show 0
  // beside their estimate. The title skips empty parts: "Seedance Lite · 5 秒 · 720p", but "Veo
  // Fast · 4 秒" when no resolution was sent.
  return {
    id,
    task_id: id,
    provider_protocol: model.provider_protocol,
    model_id: model.model_id,
    model_name: model.display_name,
    sku_key: sku.sku_key,
    sku_title: [model.display_name, `${request.duration_seconds} 秒`, request.resolution].filter(Boolean).join(' · '),
    status: status as VideoTaskStatus,
    progress,
    prompt: request.prompt,
    negative_prompt: request.negative_prompt ?? '',
    estimated_credits: sku.credit_cost,
    credits_used: status === 'completed' ? sku.credit_cost : 0,
    error_message: status === 'failed' ? (task.error ?? '视频生成失败，请稍后重试') : '',
    created_at: new Date(task.startedAt).toISOString(),
    completed_at: task.endedAt ? new Date(task.endedAt).toISOString() : undefined,
    request_params: {
      mode: request.mode,
      duration: request.duration_seconds,
      resolution: request.resolution,
      aspect_ratio: request.aspect_ratio,
      quality: request.quality ?? '',
    },
    input_assets: {
      assets,
      images: addressesOf('image', request.reference_image_urls),
      videos: addressesOf('video', request.reference_video_urls),
      notes: request.reference_asset_notes ?? '',
    },
    result: status === 'completed' ? await resultOf(call, task) : null,
  };
}

/**
 * The state keeps the tasks of all accounts and kinds together, so both are checked here.
 * Filtering yields a new array, and the newest start comes first.
 */
function tasksOf(call: Call): VideoTask[] {
  const account = accountOf(call);
  const isOwn = (task: Task): task is VideoTask => task.kind === 'video' && task.account === account;
  return [...call.state.tasks.values()].filter(isOwn).toSorted((a, b) => b.startedAt - a.startedAt);
}

/**
 * Looks only among the caller's own tasks. Somebody else's id thus gets the same 404 as one that
 * doesn't exist.
 */
function taskOf(call: Call, id: string): VideoTask {
  const task = tasksOf(call).find((one) => one.id === id);
  if (!task) throw new Refusal(404, '视频任务不存在');
  return task;
}

/**
 * The type may be any text. An asset of another type stays in the list of assets but appears under
 * neither images nor videos.
 */
const isAsset: Check<VideoReferenceAsset> = (value): value is VideoReferenceAsset =>
  isRecord(value) && isText(value.url) && isText(value.asset_type);

/**
 * All refusals come before the task starts, and the balance is held last among them, so a refused
 * request costs nothing and leaves no task behind.
 */
async function submitTask(call: Call): Promise<object> {
  const account = accountOf(call);
  const request = call.fields({
    sku_key: isText,
    prompt: isText,
    mode: isText,
    duration_seconds: isNumber,
    resolution: isText,
    aspect_ratio: isText,
    negative_prompt: optional(isText),
    quality: optional(isText),
    reference_assets: optional(listOf(isAsset)),
    reference_image_urls: optional(listOf(isText)),
    reference_video_urls: optional(listOf(isText)),
    reference_audio_urls: optional(listOf(isText)),
    reference_asset_notes: optional(isText),
  });
  if (!account.rights.allow_ai_video) throw new Refusal(403, '当前账号未开通 AI 视频');
  const { video_quota_per_day: day, video_quota_per_month: month } = countersOf(call.state, account);
  // The limit is the number of videos allowed: with a limit of 3, the third passes at 2 used and
  // the fourth is refused at 3. Unlimited quotas skip the comparison.
  if (!day.unlimited && day.used >= day.limit) throw new Refusal(403, '今日的视频额度已用完');
  if (!month.unlimited && month.used >= month.limit) throw new Refusal(403, '本月的视频额度已用完');
  // The client names only the key. The price is read from the catalogue and never taken from the
  // request.
  const model = call.state.data.video_catalog.models.find(({ skus }) =>
    skus.some(({ sku_key }) => sku_key === request.sku_key),
  );
  const sku = model?.skus.find(({ sku_key }) => sku_key === request.sku_key);
  if (!model || !sku) throw badField('sku_key', '所选视频规格不存在');
  // Throws when the credits don't suffice, before startTask has added anything to the state.
  const hold = holdBalance(account, { type: 'credit', amount: sku.credit_cost }, '积分余额不足，请充值后再试');
  const task = startTask<VideoTask>(call.state, {
    ...{ id: `vid-${newId()}`, kind: 'video', account, hold, remark: `video ${model.display_name}` },
    ...{ model, sku, request },
  });
  return { task: await describeTask(call, task) };
}

async function cancelTask(call: Call, id: string): Promise<object> {
  const task = taskOf(call, id);
  // A finished task stays as it is and is simply described, so canceling twice or too late isn't
  // an error.
  if (!isFinal(task)) setTask(task, 'canceled');
  return { task: await describeTask(call, task) };
}

async function listTasks(call: Call): Promise<object> {
  const { rows, total, page, lastPage } = pageOf(call, tasksOf(call), 20);
  // Only the rows of the page are described, since each completed one has to wait for its result.
  const data = await Promise.all(rows.map((task) => describeTask(call, task)));
  return { data, total, current_page: page, last_page: lastPage };
}

async function uploadReference(call: Call): Promise<{ asset: UploadedVideoAsset }> {
  // Called only for its refusal when nobody is signed in, and before the upload is read. The
  // account itself isn't needed.
  accountOf(call);
  const { file, asset_type } = readFields(Object.fromEntries(call.form(MAX_REFERENCE_MB)), {
    file: isFile,
    asset_type: oneOf('image', 'video', 'audio'),
  });
  const url = await keepUpload(call.state.files, file);
  // The asset id isn't stored anywhere here. What ties the upload to a later task is its address,
  // which the client sends along in submitTask.
  return { asset: call.withAddresses({ id: `asset-${newId()}`, asset_type, original_name: file.name, url }) };
}

/**
 * Without the right the catalogue looks switched off instead of failing, so the client gets the
 * same shape either way. submitTask answers the same case with a 403.
 */
function getCatalog(call: Call): VideoCatalog {
  const isAllowed = accountOf(call).rights.allow_ai_video;
  return isAllowed ? call.state.data.video_catalog : { enabled: false, models: [] };
}

async function getTask(call: Call, id: string): Promise<object> {
  return { task: await describeTask(call, taskOf(call, id)) };
}

/**
 * Refreshing is the same as asking, because describeTask works out the stage anew on each call.
 * The usage list is a fixed empty page.
 */
export const videoRoutes: Routes = {
  'GET /api/client/videos/catalog': getCatalog,
  'POST /api/client/videos/reference-assets': uploadReference,
  'GET /api/client/videos/tasks': listTasks,
  'POST /api/client/videos/tasks': submitTask,
  'GET /api/client/videos/tasks/{id}': getTask,
  'POST /api/client/videos/tasks/{id}/refresh': getTask,
  'POST /api/client/videos/tasks/{id}/cancel': cancelTask,
  'GET /api/client/videos/usage': forSignedIn(() => ({ data: [], last_page: 1 })),
};
