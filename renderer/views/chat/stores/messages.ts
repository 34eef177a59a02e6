// Loads and shows the messages of the open conversation: the stored ones, and those that a send has put on screen.
import { ref, shallowRef } from 'vue';
import type { AppendedChatMessage } from '#common/chat';
import type { Message } from '#common/records/conversation';
import { useNewest } from '#shell/stores/newest';
import { findQuestion, findReply, type Send } from './sends';
import { isStored, keyOf, type ShownMessage, toShown } from './shownMessage';

/** How many messages are shown before the rest has come */
const FIRST_MESSAGES = 20;

export type Messages = ReturnType<typeof useMessages>;

export function useMessages(sends: Map<string, Send>) {
  const currentConversationId = ref<string>();
  const messages = shallowRef<ShownMessage[]>([]);
  /** The newest load has come, and brought the conversation from its beginning. */
  let isWhole = false;
  /** Stored replies as they ended on screen, with what only the page knows of them, by their ids */
  const endedReplies = new Map<string, ShownMessage>();
  const { run, drop } = useNewest();

  async function open(id: string) {
    currentConversationId.value = id;
    await load(id);
  }

  function close() {
    drop();
    currentConversationId.value = undefined;
    messages.value = [];
  }

  /** The end comes first: a long conversation with its pictures takes a while. */
  async function load(id: string) {
    isWhole = false;
    const isOnScreen = messages.value.some(({ conversation_id }) => conversation_id === id);
    if (!isOnScreen && !sends.has(id)) {
      const newest = beforeNextSend(id, api.chat.invoke('getNewestMessages', id, FIRST_MESSAGES));
      const isWanted = await run(newest, (stored) => {
        show(id, stored);
        isWhole = stored.length < FIRST_MESSAGES;
      });
      if (!isWanted || isWhole) return;
    }
    await run(beforeNextSend(id, api.chat.invoke('getMessages', id)), (stored) => {
      show(id, stored);
      isWhole = true;
    });
  }

  /** What a turn has added. The messages before it stay: with their pictures they may be large, or never stored. */
  async function loadTurn({ conversationId: id, question, afterId }: Send) {
    if (!isWhole || !question) return load(id);
    isWhole = false;
    await run(api.chat.invoke('getMessages', id, afterId), (added) => {
      const start = messages.value.findIndex((each) => keyOf(each) === question.id);
      show(id, [...messages.value.slice(0, start), ...added]);
      isWhole = true;
    });
  }

  /** The messages stored when they were asked for. What is sent until they come stands after them. */
  async function beforeNextSend(id: string, answer: Promise<Message[]>) {
    const earlier = sends.get(id);
    const stored = await answer;
    const latest = sends.get(id);
    if (latest && latest !== earlier) latest.afterId = stored.at(-1)?.id;
    return stored;
  }

  /** Messages that are on screen already stay the same objects, so that nothing of them is drawn again. */
  function show(id: string, stored: Message[]) {
    const onScreen = new Map(messages.value.map((message) => [message.id, message]));
    const send = sends.get(id);
    const question = send && findQuestion(stored, send);
    if (question && !onScreen.has(question.id)) onScreen.set(question.id, question);
    const reply = send && findReply(stored, send);
    if (reply) endedReplies.set(reply.id, reply);
    const shown = stored.map((message) => endedReplies.get(message.id) ?? onScreen.get(message.id) ?? toShown(message));
    // A reply that runs, or that a full disk did not take, stands on screen alone.
    const unstored = send?.replyId ? [] : [question ? undefined : send?.question, send?.reply];
    messages.value = [...shown, ...unstored.filter((message) => message !== undefined)];
    if (send?.state !== 'running') sends.delete(id);
  }

  /** Puts a new question and its reply at the end. */
  function addSend(send: Send, question: ShownMessage) {
    const isBefore = (each: Message) => each.conversation_id === send.conversationId && isStored(each);
    send.afterId = messages.value.findLast(isBefore)?.id;
    messages.value = [...messages.value, question, send.reply];
  }

  /** A message that was stored meanwhile */
  function addStored({ conversationId, message }: AppendedChatMessage) {
    const isListed = messages.value.some(({ id }) => id === message.id);
    if (conversationId !== currentConversationId.value || isListed) return;
    messages.value = [...messages.value, message];
    if (!isWhole) void load(conversationId); // what is on its way was read before
  }

  return { currentConversationId, messages, open, close, load, loadTurn, addSend, addStored };
}
