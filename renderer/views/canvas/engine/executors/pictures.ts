// Pictures from words and from other pictures, always with the project's image model.
import { DEFAULT_TIER_ID } from '#common/pictures/imageSize';
import type { ImageGeneration } from '#common/records/imageGeneration';
import type { ChosenModel } from '#shell/models/chosenModel';
import { workflowRun } from '#shell/stores/workflowRun';
import { resolveRefImages } from '../../project/canvasImages';
import { type Executor, isStillWanted, type Job, markRunning, requireModel } from '../executor';

function withGlobalPrompt({ open }: Job, prompt: string): string {
  return [open.project.system_prompt.trim(), prompt].filter(Boolean).join('\n\n---\n\n');
}

/**
 * Goes on without those that cannot be read, and counts them for the report after the run; but not without all. They are
 * reduced, since the record of every picture holds them all.
 */
async function readReferences({ node, upstream, services }: Job, whenNoneIsLeft: string): Promise<string[]> {
  const { dataUrls, failed } = await resolveRefImages(upstream.images, services);
  if (failed) {
    if (!dataUrls.length) throw new Error(whenNoneIsLeft);
    const warning = { nodeId: node.id, failed, total: upstream.images.length };
    workflowRun.refImageWarnings = [...workflowRun.refImageWarnings, warning];
  }
  return Promise.all(dataUrls.map((picture) => services.reduceReference(picture).catch(() => picture)));
}

/** Of a picture that is paid for but never came, the failure tells the address: nothing else of it is left. */
export function requirePicture([generation]: ImageGeneration[], otherwise: string): ImageGeneration {
  if (generation?.status === 'done') return generation;
  if (generation?.result_url) throw new Error(`图片已生成但未能保存，可复制地址访问：${generation.result_url}`);
  throw new Error(generation?.error || otherwise);
}

async function generate(job: Job, order: { model: ChosenModel; prompt: string; whenUnreadable: string }) {
  const { node, open, services } = job;
  await markRunning(job);
  const refImages = await readReferences(job, order.whenUnreadable);
  if (!isStillWanted(job)) return;
  const generations = await services.generateImages({
    prompt: order.prompt,
    modelProviderId: order.model.providerId,
    modelId: order.model.modelId,
    size: node.data.size || '1:1',
    tierId: node.data.tier_id || DEFAULT_TIER_ID,
    quality: node.data.quality || 'auto',
    canvasProjectId: open.project.id,
    canvasNodeId: node.id,
    ...(refImages.length ? { refImages } : {}),
  });
  const generation = requirePicture(generations, '图像生成失败');
  await open.patchNodeData(node.id, {
    status: 'done',
    generation_id: generation.id,
    result_path: generation.result_path,
    revised_prompt: generation.revised_prompt || '',
    ref_image_count: refImages.length,
  });
  services.recordUsage('image', order.model);
}

export const executeText2Img: Executor = async (job) => {
  const { texts, images } = job.upstream;
  const model = requireModel(job.open.project, 'image');
  const prompt = texts.join('\n').trim();
  if (!prompt) throw new Error('文生图节点需要提示词：请连接文本输入或 AI 文本节点');
  const whenUnreadable = `参考图全部读取失败（${images.length} 张）：请检查上游参考图节点的文件是否仍然存在`;
  await generate(job, { model, prompt: withGlobalPrompt(job, prompt), whenUnreadable });
};

export const executeImg2Img: Executor = async (job) => {
  const { texts, images } = job.upstream;
  if (!images.length) throw new Error('图生图节点需要参考图：请连接参考图节点或上游图像节点');
  const model = requireModel(job.open.project, 'image');
  const prompt = withGlobalPrompt(job, (texts.join('\n') || job.node.data.prompt || '').trim());
  if (!prompt) throw new Error('图生图节点需要提示词：请连接文本输入、在节点中填写描述或在画布全局提示词中配置');
  await generate(job, { model, prompt, whenUnreadable: '参考图读取失败：请检查上游参考图节点是否有效' });
};

export const executeImageResult: Executor = async ({ node, upstream, open }) => {
  const [result_path] = upstream.images;
  if (result_path) await open.patchNodeData(node.id, { result_path });
};
