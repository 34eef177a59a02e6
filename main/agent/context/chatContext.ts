// What a model gets for a question, in the order in which it is decided: `history.ts` chooses among the stored messages; here
// the system messages join them, and the work of the turn as it goes on; `shortening.ts` leaves out what `contextSize.ts` finds
// the service to have no room for, or to refuse. In `main/models/`, `chatRequest.ts` then gives it the form that services take,
// and `refusals.ts` the one that this service wants.
import type { ModelMessage } from '#common/chat';
import type { Message } from '#common/records/conversation';
import { getSpokenMessages } from '#main/records/messages';
import type { ShortenablePrompt } from './contextSize';
import { excerptDocument } from './documentExcerpts';
import { type ContextMessage, toModelMessage, unansweredIn } from './history';
import { KNOWLEDGE_ONLY, retrieveKnowledge } from './knowledgeContext';
import { callsOf, estimateMessagesTokens, getModelPromptBudget } from './promptBudget';
import { fitToBudget, forgetPast, noteCalls } from './shortening';
import { getSummary } from './summaries';
import { buildSystemPrompt, type PromptSubject } from './systemPrompt';

interface ContextSubject extends PromptSubject {
  /** The newest stored messages, the one to be answered last. */
  history: Message[];
  signal: AbortSignal;
}

export interface ChatContext extends ShortenablePrompt {
  /** What the turn has done goes along from now on. */
  add(...work: ModelMessage[]): void;
}

export async function buildContext(subject: ContextSubject): Promise<ChatContext> {
  const system = await systemMessages(subject);
  const said = await readHistory(subject);
  const budget = getModelPromptBudget(subject.modelId);
  const fitting = fitToBudget([...system, ...said.filter(isWhole)], budget, { isGuessed: true });
  // This question may want what was broken off just before it to go on.
  const brokenOff = said.slice(said.findLastIndex(({ past }) => past === 'answered') + 1);
  const notes = brokenOff.filter((message) => !fitting.includes(message)).flatMap(noteCalls);
  let messages = fitting.toSpliced(-1, 0, ...notes);
  console.log(`[chat] context: ${messages.length} messages, about ${estimateMessagesTokens(messages)} tokens`);
  return {
    add: (...work) => void messages.push(...work),
    within: (tokens) => fitToBudget(messages, tokens).map(({ past, ...message }) => message),
    forget() {
      const kept = forgetPast(messages);
      const hasForgotten = kept.length < messages.length;
      if (hasForgotten) console.warn('[chat] refused, so asked again with less of what was said before');
      messages = kept;
      return hasForgotten;
    },
  };
}

async function systemMessages(subject: ContextSubject): Promise<ContextMessage[]> {
  const { bot, conversation, selection, promptSkills, history, signal } = subject;
  const { kbCategoryIds } = selection;
  const question = history.at(-1);
  const summary = getSummary(conversation.id)?.summary;
  const instructions = [
    buildSystemPrompt(subject),
    kbCategoryIds.length &&
      (await retrieveKnowledge(kbCategoryIds, question?.content ?? '', spokenBefore(question), signal)),
    kbCategoryIds.length && bot.kb_only && KNOWLEDGE_ONLY,
    promptSkills.length &&
      `你有以下 Skills 技能可用：${promptSkills.map(({ name }) => name).join(', ')}。当用户的请求与某个技能匹配时，` +
        '必须先调用 use_skill 加载该技能的完整说明，然后严格按照说明执行，不要直接回答。',
  ];
  const messages = instructions
    .filter((content) => typeof content === 'string' && content !== '')
    .map((content): ContextMessage => ({ role: 'system', content: content as string }));
  if (!summary) return messages;
  const content = `以下是之前对话的摘要，请在回答时参考：\n${summary}`;
  return [...messages, { role: 'system', content, past: 'answered' }];
}

/** Without what a replaced turn has stored after the question. */
function spokenBefore(question: Message | undefined) {
  const spoken = getSpokenMessages(question?.conversation_id ?? '');
  return spoken.slice(
    0,
    spoken.findIndex(({ id }) => id === question?.id),
  );
}

function readHistory({ history, signal }: ContextSubject): Promise<ContextMessage[]> {
  const unanswered = unansweredIn(history);
  return Promise.all(
    history.map(async (message): Promise<ContextMessage> => {
      const sent = await toModelMessage(message, (attachment, owner, index) =>
        excerptDocument(attachment, owner, index, signal),
      );
      if (message === history.at(-1)) return sent;
      return { ...sent, past: unanswered.has(message) ? 'unanswered' : 'answered' };
    }),
  );
}

/** Of older work only the calls are left, which no service takes without their results. */
function isWhole(message: ContextMessage, index: number, messages: ContextMessage[]): boolean {
  return !callsOf(message).length || messages[index + 1]?.role === 'tool';
}
