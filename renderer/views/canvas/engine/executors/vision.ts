// Words from a picture: the prompt that would make it, or a plain description.
import { messageOf } from '#common/errors';
import type { ChosenModel } from '#shell/models/chosenModel';
import { getSystemPrompt, getUserPrompt } from '#shell/pictures/imageToPrompt';
import { resolveRefImages } from '../../project/canvasImages';
import { type Executor, isStillWanted, type Job, markRunning } from '../executor';

// The planning of picture sets reads the closing line that this asks for.
const RECOGNITION_SYSTEM_PROMPT =
  '你是图片内容识别助手。请只基于图片可见内容，客观说明图片是什么、有哪些主要对象、可见文字、场景背景、颜色、材质和明显细节。不要反推生图提示词，不要创作，不要补充不可见信息；无法确定的内容标注为“不确定”。最后必须单独输出一行固定字段“产品总结：这是XXX产品。”，XXX 只写最简短的产品品类；如果无法判断产品品类，输出“产品总结：这是不确定产品。”。使用中文，分点简洁输出。';
/**
 * Asks for the closing line a second time, in the same wording as the system prompt; change the
 * two together.
 */
const RECOGNITION_QUESTION =
  '请识别这张图片里的内容：主体是什么、有哪些物体或文字、场景或背景、明显颜色和细节。最后单独给出“产品总结：这是XXX产品。”字段。';

/**
 * What one kind of node asks, with its own sentences for two failures: no picture at the input,
 * and an empty reply.
 */
interface Question {
  systemPrompt: string;
  text: string;
  withoutImage: string;
  withoutAnswer: string;
}

/** Service and model each fall back to the project's on their own. */
export function findVisionModel({ node, open }: Job): ChosenModel | undefined {
  // An empty string on the node falls back as well. A node that names only a model is therefore
  // paired with the project's provider.
  const providerId = node.data.vision_provider_id || open.project.vision_provider_id;
  const modelId = node.data.vision_model_id || open.project.vision_model_id;
  // Half a pair is no choice. The callers turn undefined into their own error message.
  return providerId && modelId ? { providerId, modelId } : undefined;
}

/** Shows the model the pictures, and ends the node with its answer. */
export async function askVisionModel(
  job: Job,
  model: ChosenModel,
  question: Omit<Question, 'withoutImage'> & { urls: string[] },
) {
  const { node, open, services } = job;
  // Reading and compressing pictures takes time, and the run may have been given up meanwhile.
  // Stopping here saves the model call and leaves the node's data alone.
  if (!isStillWanted(job)) return;
  const pictures = question.urls.map((url) => ({ type: 'image_url' as const, image_url: { url } }));
  const reply = await services.callModel(model, [
    { role: 'system', content: question.systemPrompt },
    { role: 'user', content: [{ type: 'text', text: question.text }, ...pictures] },
  ]);
  const result = reply.trim();
  // A reply of nothing but white space is a failure too, and it is thrown before the node's
  // earlier result is overwritten.
  if (!result) throw new Error(question.withoutAnswer);
  await open.patchNodeData(node.id, { status: 'done', result });
  services.recordUsage('vision', model);
}

/**
 * Checks the input and the model before it marks the node as running, then prepares one picture
 * and leaves the question and the storing to askVisionModel.
 */
async function askAboutImage(job: Job, question: Question) {
  const { upstream, services } = job;
  if (!upstream.images.length) throw new Error(question.withoutImage);
  const model = findVisionModel(job);
  if (!model) throw new Error('请在节点上选择视觉模型，或在画布设置中配置默认视觉模型');
  await markRunning(job);

  // Only the first upstream picture is looked at, however many are connected. If it cannot be
  // read, the list is empty and image is undefined.
  const [image] = (await resolveRefImages(upstream.images.slice(0, 1), services)).dataUrls;
  if (!image) throw new Error('参考图读取失败：请检查上游节点是否仍保留文件');
  // Here a failed compression ends the run, unlike with video frames, which are then sent
  // uncompressed.
  const url = await services.compressImage(image).catch((error) => {
    throw new Error(`参考图压缩失败：${messageOf(error)}`);
  });
  await askVisionModel(job, model, { ...question, urls: [url] });
}

/**
 * A custom prompt replaces only the system prompt, and one of mere spaces counts as none, so the
 * style preset applies. The user prompt follows the output language in either case.
 */
export const executeReverse: Executor = (job) => {
  const { custom_prompt, style_preset, output_lang } = job.node.data;
  const language = output_lang || 'cn';
  return askAboutImage(job, {
    systemPrompt: custom_prompt?.trim() || getSystemPrompt(style_preset || 'general', language),
    text: getUserPrompt(language),
    withoutImage: '图片反推节点需要上游图像：请连接参考图、生图节点或图片结果节点',
    withoutAnswer: '反推未返回结果：可能是模型不支持图像输入或上游服务异常',
  });
};

/**
 * Takes the same path as executeReverse, but both prompts are fixed: language, style and custom
 * prompt of the node have no influence.
 */
export const executeImageRecognition: Executor = (job) =>
  askAboutImage(job, {
    systemPrompt: RECOGNITION_SYSTEM_PROMPT,
    text: RECOGNITION_QUESTION,
    withoutImage: '识图节点需要上游图像：请连接参考图、生图节点或图片结果节点',
    withoutAnswer: '识图未返回结果：可能是模型不支持图像输入或上游服务异常',
  });
