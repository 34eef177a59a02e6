import type { ModelMessage } from '#common/chat';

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
