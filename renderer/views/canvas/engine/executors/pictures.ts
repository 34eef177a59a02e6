// Pictures from words and from other pictures, always with the project's image model.
import { DEFAULT_TIER_ID } from '#common/pictures/imageSize';
import type { ImageGeneration } from '#common/records/imageGeneration';
import type { ChosenModel } from '#shell/models/chosenModel';
import { workflowRun } from '#shell/stores/workflowRun';
import { resolveRefImages } from '../../project/canvasImages';
import { type Executor, endWithoutResult, isStillWanted, type Job, markOrdering, requireModel } from '../executor';
import { upstreamTextOr } from '../upstream';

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
function failureOf(generation: ImageGeneration | undefined, otherwise = '图像生成失败'): string {
  if (generation?.result_url) return `图片已生成但未能保存，可复制地址访问：${generation.result_url}`;
  return generation?.error || otherwise;
}

/** Nothing when it could not be stored: its picture is paid for, and shows. */
function storeCharacter({ node, open, services }: Job, { prompt, result_path }: ImageGeneration) {
  const character = { name: node.data.name || '角色', description: prompt, ref_image_path: result_path };
  return services
    .createCharacter(open.project.id, character)
    .catch((error) => console.warn('[Canvas] The character was not stored:', error));
}

async function receive(job: Job, generation: ImageGeneration) {
  const { node, open, services } = job;
  const isCharacter = node.type === 'createCharacter';
  await open.patchNodeData(node.id, {
    status: 'done',
    generation_id: generation.id,
    result_path: generation.result_path,
    revised_prompt: generation.revised_prompt || '',
    ref_image_count: generation.ref_images.length,
    ...(isCharacter && { character_id: (await storeCharacter(job, generation))?.id ?? '' }),
  });
  services.recordUsage('image', { providerId: generation.model_provider_id, modelId: generation.model_id });
}

interface PictureOrder {
  model: ChosenModel;
  prompt: string;
  whenUnreadable?: string;
  whenFailed?: string;
}

async function generate(job: Job, order: PictureOrder) {
  const { node, open, services } = job;
  const genId = await markOrdering(job);
  const refImages = await readReferences(job, order.whenUnreadable ?? '');
  if (!isStillWanted(job)) return;
  const [generation] = await services.generateImages({
    prompt: order.prompt,
    modelProviderId: order.model.providerId,
    modelId: order.model.modelId,
    size: node.data.size || '1:1',
    tierId: node.data.tier_id || DEFAULT_TIER_ID,
    quality: node.data.quality || 'auto',
    canvasProjectId: open.project.id,
    canvasNodeId: node.id,
    genId,
    ...(refImages.length ? { refImages } : {}),
  });
  if (generation?.status !== 'done') throw new Error(failureOf(generation, order.whenFailed));
  await receive(job, { ...generation, ref_images: refImages });
}

/** Brings a node the picture that it ordered from an earlier page. */
export const resumeGeneration: Executor = async (job) => {
  const generation = await job.services.awaitGeneration(job.node.data.order_id ?? '');
  if (generation?.status === 'done') await receive(job, generation);
  else await endWithoutResult(job, generation ? failureOf(generation) : undefined);
};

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

/** Every run stores one more character. The project's global prompt has no part in its picture. */
export const executeCreateCharacterNode: Executor = async (job) => {
  const model = requireModel(job.open.project, 'image');
  const prompt = upstreamTextOr(job.upstream, job.node.data.description);
  if (!prompt) throw new Error('创建角色需要描述：请连接文本或在节点中填写');
  await generate(job, { model, prompt, whenFailed: '角色定妆图生成失败' });
};

export const executeImageResult: Executor = async ({ node, upstream, open }) => {
  const [result_path] = upstream.images;
  if (result_path) await open.patchNodeData(node.id, { result_path });
};
