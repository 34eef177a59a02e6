// Stills of a video: kept as pictures, or shown to a model that puts the video into words.

import { numberOf } from '#common/loose';
import { clamp } from '#common/numbers';
import { noteReplacedFiles } from '../../project/pictureUrls';
import { type Executor, type Job, markRunning } from '../executor';
import { getUpstreamVideo } from '../upstream';
import { askVisionModel, findVisionModel } from './vision';

/**
 * The upper bound passed to the extraction, whatever count or interval the node asks for.
 */
const MAX_FRAMES = 20;
/** Characters in one message to the back end. A single 4K frame has some twenty million. */
const PORTION_LENGTH = 32_000_000;

const REVERSE_PROMPTS = {
  cn: {
    prompt:
      '你是视频分析专家。请把这些关键帧综合为一段可直接用于视频生成的中文提示词（主体、场景、动作、运镜、风格），只输出一段文字。',
    storyboard:
      '你是影视导演。请把这些按时间排列的视频关键帧拆解为分镜，每个镜头输出一句可直接用于生图/生视频的中文画面提示词，每行一个，不要其他内容。',
    introduction: '按时间顺序的关键帧：',
  },
  en: {
    prompt:
      'You are a video analysis expert. Synthesize these keyframes into ONE detailed English prompt suitable for video generation (subject, scene, action, camera, style). Output a single paragraph.',
    storyboard:
      'You are a film director. Break these video keyframes (in time order) into shots; output one concise English image/video prompt per shot, one per line. No extra text.',
    introduction: 'Keyframes in time order:',
  },
};

/**
 * The id depends only on the mode and the place, so a second run with the same settings produces
 * the same ids.
 */
function frameIdFor(mode: string | undefined, index: number): string {
  if (mode === 'first_last') return index ? 'last' : 'first';
  return `f${index}`;
}

/** Sends large frames in portions, each while the next are made. The last call answers for all. */
function portionsFor({ node, open, services }: Job) {
  let portion: { id: string; dataUrl: string }[] = [];
  // The latest call to the back end. Waiting for it before the next one keeps the portions in
  // order and at most one under way.
  let onItsWay: Promise<unknown> | undefined;

  function send(hasMore: boolean) {
    const sent = services.video.saveNodeFrames(open.project.id, node.id, portion, hasMore);
    // A new array, not an emptied one: the call just made still holds the old one.
    portion = [];
    onItsWay = sent;
    // Without a handler, a failure during the extraction of further frames would count as an
    // unhandled rejection. The promise in onItsWay still rejects, so the next add that sends, or
    // finish, throws the error.
    sent.catch(() => {}); // it is awaited before the next
    return sent;
  }

  return {
    async add(id: string, dataUrl: string) {
      const length = portion.reduce((sum, frame) => sum + frame.dataUrl.length, dataUrl.length);
      // A frame that is too long by itself still goes out, alone: an empty portion accepts any
      // length.
      if (portion.length && length > PORTION_LENGTH) {
        await onItsWay;
        void send(true);
      }
      portion.push({ id, dataUrl });
    },
    async finish() {
      await onItsWay;
      // Sent even when the portion is empty, since this call closes the series and brings the
      // answer that the caller needs.
      return send(false);
    },
  };
}

export const executeVideoFramesNode: Executor = async (job) => {
  const { node, open, services } = job;
  const addresses = getUpstreamVideo(open, node.id);
  if (!addresses.length) throw new Error('关键帧抽取需要连接「视频输入」节点');
  await markRunning(job);

  const { mode, count, intervalSec } = node.data;
  const extracted = services.video.extractFrames(addresses, { mode, count, intervalSec, maxFrames: MAX_FRAMES });
  const portions = portionsFor(job);
  const times = new Map<string, number>();
  for await (const { time, dataUrl } of extracted) {
    // Leaving the loop also ends the extraction. The frames collected so far are still sent by
    // finish, and the check after it then removes the files.
    if (!open.getNode(node.id)) break;
    // The size before the insertion is the index of this frame: the first gets 0, the next 1.
    const id = frameIdFor(mode, times.size);
    times.set(id, time);
    await portions.add(id, dataUrl);
  }
  const saved = await portions.finish();
  // Deleted meanwhile: nothing else would ever remove what came after its clean-up.
  if (!open.getNode(node.id)) return void (await services.video.deleteNodeImage(open.project.id, node.id));
  noteReplacedFiles(node.id);
  // The map keeps the order of extraction. A frame for which the answer has no path is left out
  // rather than stored without a picture.
  const frames = [...times].flatMap(([id, time]) => {
    const path = saved.find((file) => file.id === id)?.path;
    return path ? { id, time, path } : [];
  });
  await open.patchNodeData(node.id, { status: 'done', frames });
};

export const executeVideoReverseNode: Executor = async (job) => {
  const { node, open, services } = job;
  const addresses = getUpstreamVideo(open, node.id);
  if (!addresses.length) throw new Error('视频反推需要连接「视频输入」节点');
  // Looked up before the node is marked as running, so a missing model costs no extraction.
  const model = findVisionModel(job);
  if (!model) throw new Error('请在节点选择视觉模型，或在画布设置中配置默认视觉模型');
  await markRunning(job);

  const { mode, output_lang, frameLimit } = node.data;
  // An unset or zero limit becomes 8, and the rest is held between 2 and 12. The same number
  // serves as count and as maxFrames, so the second never cuts the first.
  const count = clamp(numberOf(frameLimit) || 8, 2, 12);
  const compressing: Promise<string>[] = [];
  for await (const { dataUrl } of services.video.extractFrames(addresses, {
    mode: 'uniform',
    count,
    maxFrames: count,
  })) {
    // Compression starts as each frame arrives and overlaps with the extraction of the next. The
    // array keeps the order of time, whichever finishes first, and a frame that cannot be
    // compressed is shown as it is.
    compressing.push(services.compressImage(dataUrl).catch(() => dataUrl));
  }
  const urls = await Promise.all(compressing);
  const prompts = REVERSE_PROMPTS[output_lang === 'en' ? 'en' : 'cn'];
  await askVisionModel(job, model, {
    systemPrompt: mode === 'storyboard' ? prompts.storyboard : prompts.prompt,
    text: prompts.introduction,
    urls,
    withoutAnswer: '反推未返回结果：可能模型不支持图像输入或上游异常',
  });
};
