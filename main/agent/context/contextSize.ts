// A model's name only hints at its context. That a service has a smaller one shows when it refuses a request. Others refuse a
// request for what it says, and would do so again and again while that stands in the conversation.
import type { ModelMessage } from '#common/chat';
import type { ToolDefinition } from '#main/models/callLLM';
import type { ModelAnswer } from '#main/models/llmAnswer';
import { isAboutContext, isRefusedText } from '#main/models/llmErrors';
import { estimateMessagesTokens, estimateTokens, promptShareOf } from './promptBudget';

interface Service {
  providerId: string;
  modelId: string;
}

export interface ShortenablePrompt {
  /** Its messages for a number of tokens */
  within(budget: number): ModelMessage[];
  /** Leaves out some of what it can do without. False when nothing of that is left. */
  forget(): boolean;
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
 * Asks with less and less until the service takes it, and then remembers the size that its refusals had led to. When there
 * is nothing more to leave out, the refusal stands.
 */
export async function askWithinContext<Answer>(
  { tools, ...service }: Service & { tools?: ToolDefinition[] },
  prompt: ShortenablePrompt,
  ask: (messages: ModelMessage[]) => Promise<Answer>,
): Promise<Answer> {
  const toolTokens = tools?.length ? estimateTokens(JSON.stringify(tools)) : 0;
  let context = known.get(keyOf(service)) ?? Number.POSITIVE_INFINITY;
  const fitting = () => prompt.within(promptShareOf(context) - toolTokens);
  let messages = fitting();
  let isFound = false;
  for (;;) {
    try {
      const answer = await ask(messages);
      if (isFound) remember(service, context);
      return answer;
    } catch (error) {
      const tokens = estimateMessagesTokens(messages);
      const isShorter = () => estimateMessagesTokens(messages) < tokens;
      if (isAboutContext(error)) {
        context = (tokens + toolTokens) * fittingShare(error.message);
        isFound = true;
        messages = fitting();
      } else if (isRefusedText(error)) {
        while (!isShorter() && prompt.forget()) messages = fitting(); // it may have had no room for what is forgotten
      }
      if (!isShorter()) throw error;
    }
  }
}

/** The answer found no room behind a long prompt: the next one will have its share. */
export function noteFullContext(service: Service, { usage }: ModelAnswer): void {
  const { prompt_tokens = 0, total_tokens = 0 } = usage ?? {};
  if (prompt_tokens > promptShareOf(total_tokens)) remember(service, total_tokens);
}
