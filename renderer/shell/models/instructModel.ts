import type { ModelMessage } from '#common/chat';

/** Said of an answer whose place the user has written in since the question: what was typed stays. */
export const ANSWER_UNUSED = '内容已修改，AI 返回的结果未采用';

/** One question under an instruction; the reply as it came. */
export function instructModel(
  providerId: string,
  modelId: string,
  instruction: string,
  content: ModelMessage['content'],
) {
  return api.llm.invoke('call', providerId, modelId, [
    { role: 'system', content: instruction },
    { role: 'user', content },
  ]);
}
