// What a turn gives to the model: system messages, then as much of the conversation as fits.
import type { ModelMessage } from '#common/chat';
import type { Message } from '#common/records/conversation';
import { getSpokenMessages } from '#main/records/messages';
import { excerptDocument } from './documentExcerpts';
import { toModelMessage, unansweredIn } from './history';
import { KNOWLEDGE_ONLY, retrieveKnowledge } from './knowledgeContext';
import { beginningOfCall, callsOf, fitToBudget, getModelPromptBudget } from './promptBudget';
import { getSummary } from './summaries';
import { buildSystemPrompt, type PromptSubject } from './systemPrompt';

interface ContextSubject extends PromptSubject {
  /** The newest stored messages, the one to be answered last. */
  history: Message[];
  signal: AbortSignal;
}

export async function buildContext(subject: ContextSubject): Promise<ModelMessage[]> {
  const { bot, conversation, modelId, selection, promptSkills, history, signal } = subject;
  const { kbCategoryIds } = selection;
  const question = history.at(-1);
  const summary = getSummary(conversation.id)?.summary;
  const system = [
    buildSystemPrompt(subject),
    kbCategoryIds.length &&
      (await retrieveKnowledge(kbCategoryIds, question?.content ?? '', spokenBefore(question), signal)),
    kbCategoryIds.length && bot.kb_only && KNOWLEDGE_ONLY,
    promptSkills.length &&
      `你有以下 Skills 技能可用：${promptSkills.map(({ name }) => name).join(', ')}。当用户的请求与某个技能匹配时，` +
        '必须先调用 use_skill 加载该技能的完整说明，然后严格按照说明执行，不要直接回答。',
  ]
    .filter((content) => typeof content === 'string' && content !== '')
    .map((content): ModelMessage => ({ role: 'system', content: content as string }));
  if (summary) {
    const content = `以下是之前对话的摘要，请在回答时参考：\n${summary}`;
    system.push({ role: 'system', content, past: 'answered' });
  }

  const unanswered = unansweredIn(history);
  const window = await Promise.all(
    history.map(async (message): Promise<ModelMessage> => {
      const past = unanswered.has(message) ? 'unanswered' : 'answered';
      const sent = await toModelMessage(message, (attachment, owner, index) =>
        excerptDocument(attachment, owner, index, signal),
      );
      return message === question ? sent : { ...sent, past };
    }),
  );
  const isWhole = (message: ModelMessage, index: number) =>
    !callsOf(message).length || window[index + 1]?.role === 'tool';
  const known = [...system, ...window.filter(isWhole)];
  const fitting = fitToBudget(known, getModelPromptBudget(modelId), { isGuessed: true });
  // This question may want what was broken off just before it to go on.
  const brokenOff = window.slice(window.findLastIndex(({ past }) => past === 'answered') + 1);
  const notes = brokenOff.filter((message) => !fitting.includes(message)).flatMap(noteCalls);
  return fitting.toSpliced(-1, 0, ...notes);
}

/**
 * After a refusal of what `messages` say: leaves out the questions without a whole answer, or else all that was said before
 * the present one. False when nothing of it is left.
 */
export function forgetPast(messages: ModelMessage[]): boolean {
  const isUnanswered = ({ past }: ModelMessage) => past === 'unanswered';
  const isForgotten = messages.some(isUnanswered) ? isUnanswered : ({ past }: ModelMessage) => past !== undefined;
  const kept = messages.flatMap((message) => (isForgotten(message) ? noteCalls(message) : message));
  const hasForgotten = kept.length < messages.length;
  messages.splice(0, messages.length, ...kept);
  if (hasForgotten) console.warn('[chat] refused, so asked again with less of what was said before');
  return hasForgotten;
}

/**
 * What was done for a question without a whole answer, or the model would do it again. The results are left out: what a
 * tool has read is long, and often what a service refuses.
 */
function noteCalls(message: ModelMessage): ModelMessage[] {
  if (message.past !== 'unanswered') return [];
  const lines = callsOf(message).map((call) => `（此前调用过：${beginningOfCall(call)}，结果从略）`);
  return lines.length ? [{ role: 'user', content: lines.join('\n'), past: 'answered' }] : [];
}

/** Without what a replaced turn has stored after the question. */
function spokenBefore(question: Message | undefined) {
  const spoken = getSpokenMessages(question?.conversation_id ?? '');
  return spoken.slice(
    0,
    spoken.findIndex(({ id }) => id === question?.id),
  );
}
