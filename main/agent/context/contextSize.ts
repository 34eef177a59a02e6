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

/** A local server may be started anew with more, and what we took for the end of a context may have been another limit. */
const REMEMBERED_MS = 10 * 60_000;

/** By service and model, in tokens as we estimate them */
const known = new Map<string, number>();
const keyOf = ({ providerId, modelId }: Service) => `${providerId} ${modelId}`;

function remember(service: Service, context: number): void {
  const key = keyOf(service);
  known.set(key, context);
  setTimeout(() => known.delete(key), REMEMBERED_MS).unref();
}

/** How much of a request there is room for, where the refusal names both numbers. The service counts other tokens than we. */
function fittingShare(refusal: string): number {
  const counts = [...refusal.matchAll(/(\d{4,}) (?:\w+ )?tokens/g)].map(([, count]) => Number(count));
  return counts.length ? Math.min(...counts) / Math.max(...counts) : 1;
}

/**
 * Asks with less and less until the service takes it, and remembers how much that was. `messagesFor` makes the messages
 * for a number of tokens; when it cannot shorten them any further, the refusal stands.
 */
export async function askWithinContext<Answer>(
  { tools, ...service }: Service & { tools?: ToolDefinition[] },
  messagesFor: (budget: number) => ModelMessage[],
  ask: (messages: ModelMessage[]) => Promise<Answer>,
): Promise<Answer> {
  const toolTokens = tools?.length ? estimateTokens(JSON.stringify(tools)) : 0;
  const messagesWithin = (context: number) => messagesFor(promptShareOf(context) - toolTokens);
  let messages = messagesWithin(known.get(keyOf(service)) ?? Number.POSITIVE_INFINITY);
  let found: number | undefined;
  for (;;) {
    try {
      const answer = await ask(messages);
      if (found) remember(service, found);
      return answer;
    } catch (error) {
      if (!isAboutContext(error)) throw error;
      const tokens = estimateMessagesTokens(messages);
      found = (tokens + toolTokens) * fittingShare(error.message);
      messages = messagesWithin(found);
      if (estimateMessagesTokens(messages) >= tokens) throw error;
    }
  }
}

/** The answer found no room behind a long prompt: the next one will have its share. */
export function noteFullContext(service: Service, { usage }: ModelAnswer): void {
  const { prompt_tokens = 0, total_tokens = 0 } = usage ?? {};
  if (prompt_tokens > promptShareOf(total_tokens)) remember(service, total_tokens);
}
