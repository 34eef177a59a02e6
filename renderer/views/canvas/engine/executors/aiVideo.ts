// A video from the cloud's service. Alone, the node's run ends with the submission; in a whole run, with the video.
import { watch } from 'vue';
import type { VideoCatalogModel, VideoReferenceAsset, VideoTaskRequest } from '#common/cloud/video';
import { matchSku } from '#common/videoSpecs';
import { dataUriToBlob } from '#shell/pictures/base64';
import { workflowRun } from '#shell/stores/workflowRun';
import { resolveRefImages } from '../../project/canvasImages';
import { type Executor, endWithoutResult, isStillWanted, type Job } from '../executor';
import { getUpstreamImagesByHandle, upstreamTextOr } from '../upstream';
import { selectionOf } from '../video/catalog';
import {
  findFollowedTask,
  followVideoTask,
  syncVideoRecordForNode,
  TIMED_OUT,
  WITHOUT_VIDEO,
} from '../video/following';

const RUN_WAIT_MS = 30 * 60_000;

type Reference = { image: string; role: VideoReferenceAsset['role'] };

/** Pictures at inputs that the mode does not use are ignored. */
function findReferences({ node, open }: Job, model: VideoCatalogModel, mode: string): Reference[] {
  const imagesAt = (handle: string) => getUpstreamImagesByHandle(open, node.id, handle);
  if (mode !== 'first_last_frame') {
    const limit = model.max_reference_images > 0 ? model.max_reference_images : undefined;
    const images = imagesAt('image-input').slice(0, limit);
    return images.map((image) => ({ image, role: 'reference' }));
  }
  const [first] = imagesAt('first-frame-input');
  const [last] = imagesAt('last-frame-input');
  if (!first || !last) throw new Error('首尾帧模式需要分别连接「首帧」和「尾帧」图片节点');
  return [
    { image: first, role: 'first_frame' },
    { image: last, role: 'last_frame' },
  ];
}

async function uploadCanvasImageToCloud({ services }: Job, image: string): Promise<string> {
  const [dataUrl] = (await resolveRefImages([image], services)).dataUrls;
  if (!dataUrl) throw new Error('参考图读取失败：上游图片可能已被删除');
  const picture = dataUriToBlob(dataUrl);
  const type = picture.type.startsWith('image/') ? picture.type : 'image/png';
  const { asset } = await services.video.uploadReference(
    new File([picture], `canvas-ref-${services.clock.now()}.png`, { type }),
  );
  if (!asset?.url) throw new Error('参考图上传失败，请重试');
  return String(asset.url);
}

/** Checks the node's choices, and uploads its references. */
async function prepareRequest(job: Job): Promise<VideoTaskRequest> {
  const { node, upstream, services } = job;
  const model = (await services.video.loadCatalog()).find(({ model_id }) => model_id === node.data.model_id);
  if (!model) throw new Error('请先在节点中选择视频模型');
  const selection = selectionOf(node.data);
  const sku = matchSku(model, selection);
  if (!sku) throw new Error('当前规格暂无可用计费档，请调整时长 / 清晰度');
  const prompt = upstreamTextOr(upstream, node.data.prompt);
  if (!prompt) throw new Error('AI 视频节点需要提示词：请连接文本输入或在节点中填写');

  const assets: VideoReferenceAsset[] = [];
  for (const { image, role } of findReferences(job, model, selection.mode)) {
    assets.push({
      asset_type: 'image',
      url: await uploadCanvasImageToCloud(job, image),
      role,
      index: assets.length + 1,
    });
  }
  return {
    sku_key: sku.sku_key,
    prompt,
    mode: selection.mode,
    duration_seconds: selection.duration || sku.duration_seconds,
    resolution: selection.resolution || sku.resolution,
    aspect_ratio: selection.aspect_ratio || sku.aspect_ratio,
    ...(assets.length ? { reference_assets: assets, reference_image_urls: assets.map(({ url }) => url) } : {}),
  };
}

/** Leaves the task followed, unless its node is gone. */
async function submit(job: Job): Promise<void> {
  const { node, open, services } = job;
  const request = await prepareRequest(job);
  await open.patchNodeData(node.id, { sku_key: request.sku_key, status: 'running', error: '', progress: 1 });
  if (!isStillWanted(job)) return;

  const card = { canvasProjectId: open.project.id, canvasNodeId: node.id };
  const { task } = await services.video.submitTask(request, card);
  if (!task?.id) throw new Error('视频任务提交失败');
  try {
    // The earlier video goes only now, so that a refusal leaves it on the card.
    await open.patchNodeData(node.id, {
      ...WITHOUT_VIDEO,
      cloud_task_id: task.id,
      status: 'running',
      progress: Number(task.progress) || 1,
    });
  } finally {
    await syncVideoRecordForNode(job, task); // it is paid for: the library learns of it even if the node cannot
  }
  if (open.getNode(node.id)) void followVideoTask(job, task.id);
}

/** A stop and the time limit end only the waiting: the task stays followed, and brings the node to its real end. */
async function waitVideoTaskTerminal({ services }: Job, ending: Promise<string>): Promise<void> {
  let stopWatching = () => {};
  const stopped = new Promise<string>((resolve) => {
    const endIfStopped = (isStopped: boolean) => isStopped && resolve('');
    stopWatching = watch(() => workflowRun.cancelRequested, endIfStopped, { immediate: true });
  });
  const tooLong = services.clock.wait(RUN_WAIT_MS).then(() => TIMED_OUT);
  const failure = await Promise.race([ending, stopped, tooLong]);
  stopWatching();
  if (failure) throw new Error(failure);
}

export const executeAiVideoNode: Executor = async (job) => {
  if (!findFollowedTask(job.node)) await submit(job);
  const ending = findFollowedTask(job.node);
  if (ending && workflowRun.workflowRunning) await waitVideoTaskTerminal(job, ending);
};

/**
 * Follows the video that the node has ordered from an earlier page. While that order is still on its way, only the back
 * end knows its task.
 */
export const resumeVideo: Executor = async (job) => {
  const { node, open, services } = job;
  const isWaiting = node.data.status === 'running';
  const taskId = isWaiting ? await services.video.awaitOrder(node.id) : node.data.cloud_task_id;
  if (!taskId) return endWithoutResult(job);
  if (taskId !== node.data.cloud_task_id) {
    await open.patchNodeData(node.id, { ...WITHOUT_VIDEO, cloud_task_id: taskId, status: 'running' });
  }
  void followVideoTask(job, taskId);
  void services.video.poller.pokeOnce(taskId);
};
