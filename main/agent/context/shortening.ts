// What a model does without when its service has no room for a conversation, or refuses what was said in it. Of the work with
// tools a note stays, or the model would do it again.
import type { ToolCall } from '#common/chat';
import { startOf } from '../tools/longTexts';
import { type ContextMessage, groupsFrom } from './history';
import { callsOf, estimateMessagesTokens } from './promptBudget';

/** Of a call and of its result, in the line that stands for both; fewer where even that has no room */
const NOTED_CHARACTERS = 100;
const FEWER_CHARACTERS = [NOTED_CHARACTERS, 50, 20];

/**
 * Leaves out what can best be done without, until the rest fits: first the work with tools for earlier questions, then
 * those questions with their answers, and last the work for this question. Of that the newest step always stays, and of each
 * other one a note, or the model would do it again. The last question with its answer stays too where the budget
 * `isGuessed`: they may well fit, and this question may be about them.
 */
export function fitToBudget(messages: ContextMessage[], budget: number, { isGuessed = false } = {}): ContextMessage[] {
  const question = messages.findLastIndex(({ role }) => role === 'user');
  const earlier = messages.slice(0, question).filter(({ role }) => role !== 'system');
  const isWork = (message: ContextMessage) => message.role === 'tool' || callsOf(message).length > 0;
  const said = earlier.filter((message) => !isWork(message));
  const exchanges = groupsFrom(said, 'user').slice(0, isGuessed ? -1 : undefined);
  const isAnswered = (exchange: ContextMessage[]) => exchange.at(-1)?.role === 'assistant';
  const steps = groupsFrom(messages.slice(question + 1), 'assistant').slice(0, -1);
  const expendable = [
    ...groupsFrom(earlier.filter(isWork), 'assistant'),
    ...exchanges.filter((exchange) => !isAnswered(exchange)), // it may have failed for its length
    ...exchanges.filter(isAnswered),
    ...steps,
  ];
  const fitting = new Set(messages);
  const done: ContextMessage[][] = [];
  const notesWith = (characters: number) => done.map((step) => noteOf(step, characters));
  let tokens = estimateMessagesTokens(messages);
  const isWithin = (notes: ContextMessage[]) => tokens + estimateMessagesTokens(notes) <= budget;
  for (const group of expendable) {
    if (isWithin(notesWith(NOTED_CHARACTERS))) break;
    for (const message of group) fitting.delete(message);
    tokens -= estimateMessagesTokens(group);
    if (steps.includes(group)) done.push(group);
  }
  const notes = FEWER_CHARACTERS.map(notesWith).find(isWithin) ?? [];
  return [...fitting].flatMap((message) => (message === messages[question] ? [message, ...notes] : message));
}

/** Told beside the question, since a model takes what it said itself for its own way of calling tools. */
function noteOf([calling, ...results]: ContextMessage[], characters: number): ContextMessage {
  const lines = (calling ? callsOf(calling) : []).map((call, index) => {
    const result = String(results[index]?.content ?? '');
    return `（这一步已经做过：${beginningOfCall(call, characters)}，结果是 ${beginningOf(result, characters)}）`;
  });
  return { role: 'user', content: lines.join('\n') };
}

function beginningOfCall({ function: { name, arguments: written } }: ToolCall, characters = NOTED_CHARACTERS) {
  return `${name} ${beginningOf(written, characters)}`;
}

const beginningOf = (text: string, characters: number) =>
  startOf(text, characters).replace(/\s+/g, ' ') + (text.length > characters ? '…' : '');

/** What goes after each refusal of what was said. The notes quote calls, and these may hold what is refused. */
const FORGOTTEN_IN_TURN = ['unanswered', 'noted', 'answered'] as const;

export function forgetPast(messages: ContextMessage[]): ContextMessage[] {
  const forgotten = FORGOTTEN_IN_TURN.find((past) => messages.some((message) => message.past === past));
  if (!forgotten) return messages;
  return messages.flatMap((message) => (message.past === forgotten ? noteCalls(message) : message));
}

/**
 * What was done for a question without a whole answer, or the model would do it again. The results are left out: what a
 * tool has read is long, and often what a service refuses.
 */
export function noteCalls(message: ContextMessage): ContextMessage[] {
  if (message.past !== 'unanswered') return [];
  const lines = callsOf(message).map((call) => `（此前调用过：${beginningOfCall(call)}，结果从略）`);
  return lines.length ? [{ role: 'user', content: lines.join('\n'), past: 'noted' }] : [];
}
