import type { ModelMessage } from '#common/chat';
import type { ChosenModel } from '#shell/models/chosenModel';
import { instructModel } from '#shell/models/instructModel';
import type { ModelCapability } from '#shell/models/modelCapabilities';
import { recordUsage } from '#shell/models/modelUsageHints';

async function ask(
  capability: ModelCapability,
  chosen: ChosenModel,
  instruction: string,
  content: ModelMessage['content'],
) {
  const reply = await instructModel(chosen.providerId, chosen.modelId, instruction, content);
  void recordUsage(capability, chosen.providerId, chosen.modelId);
  return reply.trim();
}

export function askAboutText(chosen: ChosenModel, instruction: string, text: string): Promise<string> {
  return ask('chat', chosen, instruction, text);
}

export function askAboutPicture(chosen: ChosenModel, question: { instruction: string; text: string; image: string }) {
  return ask('vision', chosen, question.instruction, [
    { type: 'text', text: question.text },
    { type: 'image_url', image_url: { url: question.image } },
  ]);
}
