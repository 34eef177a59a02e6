// A model's name only hints at its context. That a service has a smaller one shows when it refuses a request.
import type { ModelMessage } from '#common/chat';
import type { ToolDefinition } from '#main/models/callLLM';
import type { ModelAnswer } from '#main/models/llmAnswer';
import { isAboutContext } from '#main/models/llmErrors';
import { estimateMessagesTokens, estimateTokens, promptShareOf } from './promptBudget';

interface Service {
  providerId: string;
  modelId: string;
}

/** In tokens, by service and model, since the start */
const known = new Map<string, number>();
const keyOf = ({ providerId, modelId }: Service) => `${providerId} ${modelId}`;

/** The service's own number, where it names one */
const TOLD = /context (?:length|size|window)\D{1,12}(\d{4,})/i;

/**
 * Asks with less and less until the service takes it, and remembers how much that was. `messagesFor` makes the messages
 * for a number of tokens; when it cannot shorten them any further, the refusal stands.
 */
export async function askWithinContext<Answer>(
  { tools, ...service }: Service & { tools?: ToolDefinition[] },
  messagesFor: (budget: number) => ModelMessage[],
  ask: (messages: ModelMessage[]) => Promise<Answer>,
): Promise<Answer> {
  const key = keyOf(service);
  const toolTokens = tools?.length ? estimateTokens(JSON.stringify(tools)) : 0;
  const messagesWithin = (context: number) => messagesFor(promptShareOf(context) - toolTokens);
  let context = known.get(key);
  let messages = messagesWithin(context ?? Number.POSITIVE_INFINITY);
  for (;;) {
    try {
      const answer = await ask(messages);
      if (context) known.set(key, context);
      return answer;
    } catch (error) {
      if (!isAboutContext(error)) throw error;
      const tokens = estimateMessagesTokens(messages);
      const told = Number(TOLD.exec(error.message)?.[1] ?? Number.POSITIVE_INFINITY);
      context = Math.min(told, tokens + toolTokens);
      messages = messagesWithin(context);
      if (estimateMessagesTokens(messages) >= tokens) throw error;
    }
  }
}

/** The answer found no room behind a long prompt: the next one will have its share. */
export function noteFullContext(service: Service, { usage }: ModelAnswer): void {
  const { prompt_tokens = 0, total_tokens = 0 } = usage ?? {};
  if (prompt_tokens > promptShareOf(total_tokens)) known.set(keyOf(service), total_tokens);
}
