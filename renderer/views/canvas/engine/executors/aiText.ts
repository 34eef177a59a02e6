/*
 * Rewrites the text that arrives from upstream, or the node's own where none does, with the
 * project's text model. Input and model are checked before the node is marked as running.
 */
import type { ModelMessage } from '#common/chat';
import { type Executor, markRunning, requireModel } from '../executor';

const AI_TEXT_DEFAULT_SYSTEM_PROMPT =
  '你是文本助手。请将给定文本改写、扩写或润色，使其适合作为 AI 图像生成的提示词。仅输出改写后的文本，不要其他内容。';

export const executeAiText: Executor = async (job) => {
  const { node, upstream, open, services } = job;
  const text = upstream.texts.join('\n') || node.data.text;
  if (!text) throw new Error('AI 文本节点需要输入：请连接上游文本或在节点中填写');
  const model = requireModel(open.project, 'text');
  await markRunning(job);

  // Only a missing prompt gets the default; an emptied one sends no system message.
  const systemPrompt = node.data.system_prompt ?? AI_TEXT_DEFAULT_SYSTEM_PROMPT;
  const messages: ModelMessage[] = [{ role: 'user', content: text }];
  if (systemPrompt) messages.unshift({ role: 'system', content: systemPrompt });
  const reply = await services.callModel(model, messages, { notifyStream: false });
  await open.patchNodeData(node.id, { text, result: reply || text, status: 'done' });
  services.recordUsage('chat', model);
};
