// Tells the model who it is, what it can use and where it works.
import type { Bot } from '#common/records/bot';
import type { Conversation } from '#common/records/conversation';
import type { PromptSkill } from '#common/records/promptSkill';
import { toSentToolName } from '#main/models/toolNames';
import { getPersona } from '#main/records/personas';
import { enabledMcpServers, enabledSkills } from '../tools/addedTools';
import type { ImageAttachmentRef } from '../tools/referenceImages';
import type { ToolSelection } from '../tools/toolContext';
import { describeKnowledge } from './knowledgeContext';

export interface PromptSubject {
  bot: Bot;
  conversation: Conversation;
  modelId: string;
  selection: ToolSelection;
  /** What the turn may load with `use_skill`. */
  promptSkills: PromptSkill[];
  workspace: string;
  /** Only looked at when the agent may make pictures. */
  recentImages: () => ImageAttachmentRef[];
}

/**
 * Builds the prompt as blocks with a blank line between them, from general to particular: the
 * opening, the configuration, the workspace, the picture rules and, last, the persona. A bot
 * without a persona yields an empty string and a persona that is not found yields undefined; the
 * filter drops both, so no double gap appears.
 */
export function buildSystemPrompt(subject: PromptSubject): string {
  const { bot, selection, workspace } = subject;
  const persona = bot.persona_id ? getPersona(bot.persona_id)?.system_prompt : '';
  return [
    OPENING,
    describeCapabilities(subject),
    describeWorkspace(workspace),
    ...(selection.enableImageGen ? describeImages(subject) : []),
    persona,
  ]
    .filter(Boolean)
    .join('\n\n');
}

const OPENING =
  '你是一个可以调用工具的智能助手。当任务需要读写文件、执行命令或使用其他工具时，请直接调用相应工具完成，' +
  '不要只描述步骤或给出建议。';

/**
 * Lists by name what this turn can use, one line for each kind. An empty list makes its expression
 * 0 and not a text, which the filter removes, so the model never reads a heading with nothing
 * behind it. Prompt skills need both a chosen directory and a loaded skill.
 */
function describeCapabilities({ bot, modelId, selection, promptSkills }: PromptSubject): string {
  const { kbCategoryIds, skillIds, mcpIds } = selection;
  // The model calls a function skill by the name of its function, so that name is shown as
  // toSentToolName gives it. The skill's own name stands in only where the definition has none.
  const skills = enabledSkills(skillIds).map(({ name, function_def }) =>
    function_def.name ? toSentToolName(function_def.name) : name,
  );
  const servers = enabledMcpServers(mcpIds).map(({ name }) => name);
  return [
    '当前配置:',
    `名称: ${bot.name}`,
    `模型: ${modelId}`,
    kbCategoryIds.length && describeKnowledge(kbCategoryIds),
    skills.length && `小工具: ${skills.join(', ')}`,
    selection.promptSkillDirs.length &&
      promptSkills.length &&
      `Skills技能: ${promptSkills.map(({ name }) => name).join(', ')} (通过 use_skill 工具调用)`,
    servers.length && `MCP服务: ${servers.join(', ')} (它们按相对路径读写的文件位于 ${process.cwd()})`,
  ]
    .filter(Boolean)
    .join('\n');
}

/**
 * The line breaks are part of the text that is sent. The doubled backslashes reach the model as
 * single ones.
 */
const describeWorkspace = (workspace: string) => `[工作区目录]: ${workspace}
这是当前对话专属的目录。file_ops、run_command 和 image_gen 在没有指定绝对路径时都在这里工作。
路径解析规则:
- 绝对路径（如 D:\\docs\\a.md）按字面使用
- 相对路径（如 out.md、data/x.json）位于工作区内
- "." 或空路径表示工作区根目录
查看工作区内容时，调用 file_ops，action 为 "tree" 或 "list"，path 为 "."。`;

/**
 * Each unshift puts its block in front of the former ones, so the order that results is the
 * default model, the recent pictures, then the workflow. Only the workflow is there in every case.
 */
function describeImages({ conversation, recentImages }: PromptSubject): string[] {
  const { active_image_provider_id, active_image_model_id } = conversation;
  const blocks = [IMAGE_WORKFLOW];
  const images = recentImages();
  if (images.length) {
    // The numbers start at 1 for reading only; what ref_image_ids takes is the id beside them.
    const list = images.map(({ id, name }, index) => `${index + 1}. id=${id}, name=${name}`).join('\n');
    blocks.unshift(`[可用于生图参考的最近图片附件]:\n${list}\n${REFERENCE_RULES}`);
  }
  // One id without the other names no usable default, so the block needs both.
  if (active_image_provider_id && active_image_model_id) {
    blocks.unshift(`[当前会话默认生图模型]:
- model_provider_id: ${active_image_provider_id}
- model_id: ${active_image_model_id}
用户没有指定服务商或模型时，image_gen 直接使用以上默认值，无需先调用 list_providers；用户指定了服务商或模型时，先用 list_providers 查到对应的 ID 再生成。`);
  }
  return blocks;
}

const REFERENCE_RULES = `规则:
- 用户要求基于附件、参考图、修改图片或沿用上一张图时，把对应的附件 id 填入 ref_image_ids
- 本轮上传的图片即使不填 id，也会自动作为参考图
- 不要把图片的 data URL 或 base64 内容写入 ref_images，请使用 ref_image_ids`;

const IMAGE_WORKFLOW = `[图片生成工作流（异步、不等图）]:
1. 把用户的想法整理成完整、高质量的提示词，调用一次 image_gen，action 为 "generate"。
2. 不要传 quality，系统统一使用 "auto"。
3. 工具会立即返回 status "pending"，这是正常情况：不要等待，不要重复，也不要再次调用。
4. 随后用一句话告诉用户“已为你提交生图任务，约 30-90 秒后图片会自动出现在对话和右上角”，并结束回复。
5. 不要在回复中嵌入 Markdown 图片，此时图片地址还不存在；图片完成后，系统会自动追加一条带图片的消息。
6. 用户可以继续聊天；有新的画图请求时，再次调用 image_gen。
7. 调用前不要先列出服务商，也不要重复调用。
8. 失败时（结果中有 error 字段）简要说明原因和建议，不要重试。`;
