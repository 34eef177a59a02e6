// The two questions that the wizard asks of models. Each is tried twice.

import type { ChosenModel } from '#shell/models/chosenModel';
import { getSystemPrompt, getUserPrompt } from '#shell/pictures/imageToPrompt';
import { askAboutPicture, askAboutText } from '../../askModel';
import { normalizeDraft, type TemplateDraft } from './draft';

/**
 * normalizeDraft reads exactly the fields that are asked for here, so the names have to change in
 * both places. Sizes and upload requests are forbidden here and filtered again there, in case a
 * model returns them all the same.
 */
const TEMPLATE_ANALYSIS_SYSTEM_PROMPT = [
  '你是生图模板设计师，请把用户发来的完整提示词改写成可以反复使用的模板，只提取用户真正需要自己填写的 3 到 10 个变量。',
  '只输出一个 JSON 对象，不要使用 Markdown，也不要解释，字段为 title（简短的中文标题）、description（一句话说明用途）、prompt_template（模板正文）、requires_ref_image（true 或 false）和 variables（变量数组）。',
  '不要返回 default_size，也不要猜测图片的尺寸、比例、宽高比、分辨率或像素大小。',
  '原文中关于尺寸、比例、分辨率的文字，既不要做成变量或选项，也不要留在 prompt_template 里。',
  '原文中关于上传或需要参考图的文字，只用来判断 requires_ref_image 是否为 true，既不要做成变量或选项，也不要留在 prompt_template 里。',
  '每个变量都要有 key、label（中文名称）、type、required（true 或 false）、placeholder（填写示例）、default（原文中的取值）和 options（字符串数组，没有则为 []），其中 type 只能是 text、textarea、select、multi_select 之一。',
  'key 只能由小写英文字母、数字和下划线组成，并以字母开头，例如 subject、style、scene、product_name，不能使用中文。',
  'prompt_template 里的每个 {{key}} 都必须与某个变量的 key 完全一致，每个变量也都必须至少用到一次。',
  '用 {{key}} 标出变量所在的位置，例如“一只{{subject}}，{{style}}风格”，其余真正描述画面的内容要保留，包括主体、风格、构图、材质、光线和画质要求。',
].join('\n');

/** Models like to put a fence or a sentence around their JSON. */
function parseJsonResult(reply: string): unknown {
  // The whole reply is tried first, then the part from the first { to the last }. Without any
  // brace the second text is empty, which JSON.parse rejects, so the loop ends in the error below.
  for (const text of [reply, reply.slice(reply.indexOf('{'), reply.lastIndexOf('}') + 1)]) {
    try {
      return JSON.parse(text);
    } catch {
      // then the next
    }
  }
  throw new Error('AI 拆解失败：返回内容不是有效 JSON，请换用更强的拆解模型或手动创建');
}

/** The second failure is the one that counts. */
const tryTwice = <Result>(attempt: () => Promise<Result>) => attempt().catch(attempt);

export async function analyzePrompt(chat: ChosenModel, prompt: string): Promise<TemplateDraft> {
  if (!chat.providerId || !chat.modelId) throw new Error('请先选择拆解模型');
  // Parsing belongs to the attempt, so an unreadable answer is asked for again just like a failed
  // call. The missing model is checked outside, where a second try could not help.
  return tryTwice(async () => {
    const reply = await askAboutText(chat, TEMPLATE_ANALYSIS_SYSTEM_PROMPT, prompt);
    return normalizeDraft(parseJsonResult(reply), prompt);
  });
}

interface Reversal {
  image: string;
  hint: string;
  style: string;
  language: string;
}

export async function reverseImageToPrompt(vision: ChosenModel, { image, hint, style, language }: Reversal) {
  if (!vision.providerId || !vision.modelId) throw new Error('请先选择视觉模型');
  // An empty hint makes the right side '' and adds nothing.
  const text = getUserPrompt(language) + (hint && `\n补充说明：${hint}`);
  return tryTwice(async () => {
    const prompt = await askAboutPicture(vision, { instruction: getSystemPrompt(style, language), text, image });
    // Thrown inside the attempt, so the first empty answer leads to a second question, and only
    // another failure reaches the caller.
    if (!prompt) throw new Error('图片反推结果为空');
    return prompt;
  });
}
