// The tool `image_gen`. A picture takes longer than a reply should wait: it is made behind the chat and appears in the
// conversation when it is ready.

import { existsSync } from 'node:fs';
import { copyFile, mkdir } from 'node:fs/promises';
import { basename, extname, format, join, parse } from 'node:path';
import { messageOf } from '#common/errors';
import { localFileUrl } from '#common/localFile';
import { oneAtATime } from '#common/queues';
import type { Conversation } from '#common/records/conversation';
import type { ImageGeneration } from '#common/records/imageGeneration';
import { replaceFileBy } from '#main/core/files';
import { getDataDir } from '#main/core/installation/dataDir';
import { pushToAllWindows } from '#main/core/windows';
import { generateImages } from '#main/image/generateImages';
import { listModelProviders } from '#main/models/modelProviders';
import { getConversation } from '#main/records/conversations';
import { addMessage } from '#main/records/messages';
import { isChatRequestCanceled } from '../turn/runningTurns';
import { validateWritePath } from '../workspace/workspacePaths';
import type { ToolContext } from './toolContext';

/** Parts of model ids by which image models are known. */
const IMAGE_KEYWORDS = ['image', 'dall-e', 'flux', 'stable-diffusion', 'sdxl', 'cogview', 'wanx', 'kolors'];

type ImageContext = Pick<ToolContext, 'conversationId' | 'requestId' | 'workspace'>;

interface ImageGenArgs {
  action?: unknown;
  prompt?: string;
  model_provider_id?: string;
  model_id?: string;
  size?: string;
  ref_images?: string[];
  output_dir?: string;
  output_filename?: string;
}

export async function executeImageGen(args: ImageGenArgs, context: ImageContext): Promise<Record<string, unknown>> {
  try {
    if (args.action === 'list_providers') return { providers: listImageProviders() };
    if (args.action !== 'generate') return { error: `未知操作: ${args.action}` };
    if (!args.prompt) return { error: '缺少 prompt 参数' };
    if (!args.model_provider_id) return { error: '缺少 model_provider_id 参数，请先调用 list_providers 获取' };
    if (!args.model_id) return { error: '缺少 model_id 参数，请先调用 list_providers 获取' };
    void runImageGenInBackground(args, context);
    return {
      success: true,
      status: 'pending',
      message:
        '已提交生图任务，约 30-90 秒。请告诉用户：图片完成后会自动出现在对话和右上角浮窗，本次回复无需嵌入图片。',
    };
  } catch (error) {
    return { error: messageOf(error, '图片生成失败') };
  }
}

/** Fills in what the conversation knows better than the model: the image service, the quality and the references. */
export function completeImageOrder(
  args: ImageGenArgs,
  conversation: Conversation,
  references: () => string[],
): Record<string, unknown> {
  if (args.action !== 'generate') return { ...args };
  const refs = references();
  return {
    ...args,
    model_provider_id: args.model_provider_id || conversation.active_image_provider_id,
    model_id: args.model_id || conversation.active_image_model_id,
    quality: 'auto',
    ref_images: refs.length ? refs : undefined,
  };
}

function listImageProviders() {
  return listModelProviders().map(({ id, name, models }) => {
    const imageModels = models.filter((model) => IMAGE_KEYWORDS.some((word) => model.toLowerCase().includes(word)));
    const has_image_models = imageModels.length > 0;
    return { id, name, image_models: has_image_models ? imageModels : models, has_image_models };
  });
}

/** Goes on after its turn has ended; only a turn that was cancelled keeps its picture out of the conversation. */
async function runImageGenInBackground(args: ImageGenArgs, context: ImageContext): Promise<void> {
  const { conversationId, requestId } = context;
  try {
    if (isChatRequestCanceled(requestId)) return;
    const content = await makeImage(args, context);
    if (!isChatRequestCanceled(requestId)) append(content, conversationId, requestId);
  } catch (error) {
    console.error('[image_gen bg]', error);
  }
}

function append(content: string, conversationId: string, requestId = ''): void {
  if (!getConversation(conversationId)) return;
  const message = addMessage({ conversation_id: conversationId, role: 'assistant', content });
  pushToAllWindows('chat:appendMessage', { conversationId, requestId, message });
}

/** For a picture that comes after a restart. Where the agent wanted a copy of it is no longer known. */
export function appendLateImage(conversationId: string, { prompt, result_path }: ImageGeneration): void {
  append(showImage(prompt, join(getDataDir(), result_path)), conversationId);
}

/** The text of the message that shows the picture, or says why there is none. */
async function makeImage(args: ImageGenArgs, context: ImageContext): Promise<string> {
  const { conversationId, requestId } = context;
  try {
    const [image] = await generateImages({
      prompt: args.prompt ?? '',
      modelProviderId: args.model_provider_id ?? '',
      modelId: args.model_id ?? '',
      size: args.size || '1:1',
      quality: 'auto',
      batchCount: 1,
      refImages: args.ref_images,
      omitRefImages: true,
      progressContext: { conversationId, requestId, source: 'chat' },
    });
    if (!image) return '[生图失败] 服务商未返回结果';
    if (image.status === 'error') return `[生图失败] ${image.error || '未知错误'} ${image.result_url}`.trim();
    if (!image.result_path) return '[生图失败] 图片路径无效';
    const stored = join(getDataDir(), image.result_path);
    return showImage(args.prompt ?? '', (await copyToWorkspace(stored, args, context)) ?? stored);
  } catch (error) {
    return `[生图失败] ${messageOf(error)}`;
  }
}

/** Pictures that end together may have one name. */
const inTurn = oneAtATime();

/** With a number where the name is taken: a message goes on showing the file that it names. */
function freePath(path: string): string {
  const { dir, name, ext } = parse(path);
  let free = path;
  for (let number = 2; existsSync(free); number++) free = format({ dir, name: `${name}-${number}`, ext });
  return free;
}

/** The copy's path; nothing where it could not, or must not, be made. */
async function copyToWorkspace(
  stored: string,
  { output_dir, output_filename }: ImageGenArgs,
  { conversationId, requestId, workspace }: ImageContext,
): Promise<string | undefined> {
  if (isChatRequestCanceled(requestId) || !getConversation(conversationId)) return undefined;
  try {
    const folder = validateWritePath(output_dir || 'images', workspace);
    const name = output_filename ? output_filename + (extname(stored) || '.png') : basename(stored);
    const named = validateWritePath(join(folder, name), workspace);
    await mkdir(folder, { recursive: true });
    return await inTurn(async () => {
      const target = freePath(named);
      await replaceFileBy(target, (beside) => copyFile(stored, beside));
      return target;
    });
  } catch (error) {
    console.warn('[image_gen bg] no copy in the workspace:', error);
    return undefined;
  }
}

/** A prompt may hold what Markdown takes for the end of the picture, and so may a path. */
export function showImage(prompt: string, path: string): string {
  const text = prompt.slice(0, 60).replace(/[[\]\\\r\n]/g, ' ') || '已生成图片';
  const address = localFileUrl({ p: path.replaceAll('\\', '/') });
  return `![${text}](${address.replaceAll('(', '%28').replaceAll(')', '%29')})`;
}
