import type { ModelMessage } from '#common/chat';
import type { ModelCapability } from '#shell/models/modelCapabilities';
import { recordUsage } from '#shell/models/modelUsageHints';
import type { ChosenModel } from './storedChoices';

async function ask(capability: ModelCapability, { provider, model }: ChosenModel, messages: ModelMessage[]) {
  const reply = await api.llm.invoke('call', provider, model, messages);
  void recordUsage(capability, provider, model);
  return reply.trim();
}

export function askAboutText(chosen: ChosenModel, instruction: string, text: string): Promise<string> {
  return ask('chat', chosen, [
    { role: 'system', content: instruction },
    { role: 'user', content: text },
  ]);
}

export function askAboutPicture(chosen: ChosenModel, question: { instruction: string; text: string; image: string }) {
  return ask('vision', chosen, [
    { role: 'system', content: question.instruction },
    {
      role: 'user',
      content: [
        { type: 'text', text: question.text },
        { type: 'image_url', image_url: { url: question.image } },
      ],
    },
  ]);
}
