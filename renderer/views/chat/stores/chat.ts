import { defineStore } from 'pinia';
import { computed, reactive, ref, shallowReactive, shallowRef } from 'vue';
import type { AppendedChatMessage, ChatAttachment, ChatSendRequest } from '#common/chat';
import type { Conversation, Message, ModelChoice } from '#common/records/conversation';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { type ChatDraft, emptyChatDraft } from './drafts';
import {
  createSend,
  endReply,
  errorText,
  findQuestion,
  findReply,
  followEvent,
  isStored,
  newMessage,
  resumeSend,
  type Send,
  type ShownMessage,
  toShown,
} from './sends';

/** Lists that take the place of the agent's own for one message */
interface Overrides {
  kbCategoryIds?: string[];
  skillIds?: string[];
  mcpIds?: string[];
  promptSkillDirs?: string[];
}

/** How many messages are shown before the rest has come */
const FIRST_MESSAGES = 20;

/** An empty list would stand for "none", not for the agent's own. */
const filled = (list?: string[]) => (list?.length ? [...list] : undefined);

/** The conversations of the chosen agent, the messages of the open one, and every reply on its way. */
export const useChatStore = defineStore('chat', () => {
  const account = useCloudAuthStore();

  const conversations = shallowRef<Conversation[]>([]);
  const messages = shallowRef<ShownMessage[]>([]);
  const currentConversationId = ref<string>();
  const currentBotId = ref<string>();
  const drafts = reactive(new Map<string, ChatDraft>());

  /** By conversation, while it streams */
  const activeRequestIds = shallowReactive(new Map<string, string>());
  const canceledRequestIds = shallowReactive(new Set<string>());
  /** The latest send of each conversation, until its stored messages have been shown */
  const sends = new Map<string, Send>();
  /** Stored replies as they ended on screen, with what only the page knows of them, by their ids */
  const endedReplies = new Map<string, ShownMessage>();

  const isConversationStreaming = (id: string) => activeRequestIds.has(id);
  const isRequestCanceled = (id?: string) => Boolean(id) && canceledRequestIds.has(id as string);
  const streaming = computed(() => isConversationStreaming(currentConversationId.value ?? ''));
  const currentConversation = computed(() => conversations.value.find(({ id }) => id === currentConversationId.value));
  const currentDraft = computed(() => drafts.get(currentConversationId.value ?? ''));

  const refreshBalances = () => void account.refreshBalancesThrottled().catch(() => {});

  // Those of before this page was loaded: their pictures may still be on the way.
  void api.chat.invoke('getCanceledRequests').then((ids) => {
    for (const id of ids) canceledRequestIds.add(id);
  });

  async function fetchConversations(botId: string) {
    currentBotId.value = botId;
    const [listed] = await Promise.all([api.chat.invoke('listConversations', botId), joinTurns()]);
    if (currentBotId.value === botId) conversations.value = listed;
  }

  function change(id: string, fields: Partial<Conversation>) {
    conversations.value = conversations.value.map((each) => (each.id === id ? { ...each, ...fields } : each));
  }

  async function createConversation(
    botId: string,
    title?: string,
    initialModel?: ModelChoice,
    initialImageModel?: ModelChoice,
  ) {
    const created = await api.chat.invoke('createConversation', botId, title, initialModel, initialImageModel);
    if (currentBotId.value === botId) conversations.value = [created, ...conversations.value];
    return created;
  }

  async function updateConversationModel(id: string, providerId = '', modelId = '') {
    await api.chat.invoke('updateConversationModel', id, providerId, modelId);
    change(id, { active_model_provider_id: providerId, active_model_id: modelId });
  }

  async function updateConversationImageModel(id: string, providerId = '', modelId = '') {
    await api.chat.invoke('updateConversationImageModel', id, providerId, modelId);
    change(id, { active_image_provider_id: providerId, active_image_model_id: modelId });
  }

  async function updateTitle(id: string, title: string) {
    await api.chat.invoke('updateTitle', id, title);
    change(id, { title });
  }

  async function deleteConversation(id: string) {
    await api.chat.invoke('deleteConversation', id);
    conversations.value = conversations.value.filter((conversation) => conversation.id !== id);
    if (currentConversationId.value === id) {
      currentConversationId.value = undefined;
      messages.value = [];
    }
    drafts.delete(id);
  }

  async function selectConversation(id: string) {
    getDraft(id);
    currentConversationId.value = id;
    // Asked in this order, a turn that ends meanwhile is either joined or among the messages.
    await Promise.all([joinTurns(), loadMessages(id)]);
  }

  let latestLoad = 0;
  /** The conversation whose messages are all on screen */
  let loadedId: string | undefined;

  /** The messages stored when they were asked for. What is sent until they come stands after them. */
  async function beforeNextSend(id: string, answer: Promise<Message[]>) {
    const earlier = sends.get(id);
    const stored = await answer;
    const latest = sends.get(id);
    if (latest && latest !== earlier) latest.afterId = stored.at(-1)?.id;
    return stored;
  }

  /** The end comes first: a long conversation with its pictures takes a while. */
  async function loadMessages(id: string) {
    const load = ++latestLoad;
    loadedId = undefined;
    const isWanted = () => load === latestLoad && id === currentConversationId.value;
    const isOpen = messages.value.some(({ conversation_id }) => conversation_id === id);
    if (!isOpen && !sends.has(id)) {
      const newest = await beforeNextSend(id, api.chat.invoke('getNewestMessages', id, FIRST_MESSAGES));
      if (!isWanted()) return;
      showStored(id, newest);
      if (newest.length < FIRST_MESSAGES) {
        loadedId = id;
        return;
      }
    }
    const stored = await beforeNextSend(id, api.chat.invoke('getMessages', id));
    if (!isWanted()) return;
    showStored(id, stored);
    loadedId = id;
  }

  /** What a turn has added. The messages before it stay: with their pictures they may be large, or never stored. */
  async function loadTurn({ conversationId: id, question, afterId }: Send) {
    if (id !== loadedId || !question) return loadMessages(id);
    const load = ++latestLoad;
    loadedId = undefined;
    const added = await api.chat.invoke('getMessages', id, afterId);
    if (load !== latestLoad || id !== currentConversationId.value) return;
    const start = messages.value.findIndex((each) => (each._key ?? each.id) === question.id);
    showStored(id, [...messages.value.slice(0, start), ...added]);
    loadedId = id;
  }

  /** Messages that are on screen already stay the same objects, so that nothing of them is drawn again. */
  function showStored(id: string, stored: Message[]) {
    const known = new Map(messages.value.map((message) => [message.id, message]));
    const send = sends.get(id);
    const question = send && findQuestion(stored, send);
    if (question && !known.has(question.id)) known.set(question.id, { ...question, _key: send.question?.id });
    if (send?.isOver) {
      const reply = findReply(stored, send);
      if (reply) endedReplies.set(reply.id, reply);
      sends.delete(id);
    }
    const shown = stored.map((message) => endedReplies.get(message.id) ?? known.get(message.id) ?? toShown(message));
    // A reply that runs, or that a full disk did not take, stands on screen alone.
    const unstored = send && !send.replyId ? [...(question || !send.question ? [] : [send.question]), send.reply] : [];
    messages.value = [...shown, ...unstored];
  }

  /** Completes when the turn is over and its stored messages are on screen. */
  async function sendMessage(text: string, attachments: ChatAttachment[] = [], overrides: Overrides = {}) {
    const conversationId = currentConversationId.value;
    const botId = currentBotId.value;
    if (!conversationId || !botId) return;
    const question = newMessage(conversationId, 'user', { content: text, attachments });
    const afterId = messages.value.findLast((each) => each.conversation_id === conversationId && isStored(each))?.id;
    const send = createSend(conversationId, { question, afterId });
    messages.value = [...messages.value, question, send.reply];
    const request: ChatSendRequest = {
      conversationId,
      requestId: send.requestId,
      botId,
      content: text,
      attachments: attachments.length ? attachments : undefined,
      overrideKbCategoryIds: filled(overrides.kbCategoryIds),
      overrideSkillIds: filled(overrides.skillIds),
      overrideMcpIds: filled(overrides.mcpIds),
      overridePromptSkillDirs: filled(overrides.promptSkillDirs),
    };
    await follow(send, () => api.chat.invoke('sendMessage', request));
  }

  /** Takes up the turns that this page has not begun: they outlive the window that has. */
  async function joinTurns() {
    for (const turn of await api.chat.invoke('getRunningTurns')) {
      if (isConversationStreaming(turn.conversationId)) continue;
      void follow(resumeSend(turn), () => endOfTurn(turn.requestId));
    }
  }

  function endOfTurn(requestId: string) {
    return new Promise<string | undefined>((resolve) => {
      const stopListening = api.chat.onTurnEnded((ended) => {
        if (ended.requestId !== requestId) return;
        stopListening();
        resolve(ended.messageId);
      });
    });
  }

  /** Shows how a turn goes. `run` brings the id of the message that closes it, when it is over. */
  async function follow(send: Send, run: () => Promise<string | undefined>) {
    const { conversationId, requestId } = send;
    const replaced = activeRequestIds.get(conversationId);
    if (replaced) canceledRequestIds.add(replaced);
    activeRequestIds.set(conversationId, requestId);
    sends.set(conversationId, send);
    const stopFollowing = api.chat.onStream((event) => {
      if (event.conversationId !== conversationId || (event.requestId && event.requestId !== requestId)) return;
      if (event.type === 'aborted' || !canceledRequestIds.has(requestId)) followEvent(send, event);
    });
    const refusal = await run().then(
      (replyId) => {
        send.replyId = replyId;
        return undefined;
      },
      (error: Error) => errorText(error.message),
    );
    stopFollowing();
    endReply(send, refusal);
    const isLatest = () => activeRequestIds.get(conversationId) === requestId;
    if (!isLatest()) return; // a newer send has taken over
    refreshBalances();
    if (refusal)
      sends.delete(conversationId); // nothing of it is stored
    else send.isOver = true;
    try {
      const isShown = conversationId === currentConversationId.value;
      if (isShown && !refusal) await (replaced ? loadMessages(conversationId) : loadTurn(send));
    } finally {
      if (isLatest()) activeRequestIds.delete(conversationId);
    }
  }

  /** Stops the running reply. Nothing that arrives later is shown. */
  async function cancel(conversationId = currentConversationId.value): Promise<boolean> {
    if (!conversationId) return false;
    const requestId = activeRequestIds.get(conversationId);
    if (requestId) canceledRequestIds.add(requestId);
    return api.chat.invoke('cancel', conversationId, requestId);
  }

  function appendMessage({ conversationId, requestId, message }: AppendedChatMessage) {
    if (isRequestCanceled(requestId)) return;
    const isListed = messages.value.some(({ id }) => id === message.id);
    if (conversationId === currentConversationId.value && !isListed) messages.value = [...messages.value, message];
    refreshBalances();
  }

  /** Makes an empty draft where there is none. */
  function getDraft(id: string): ChatDraft {
    const draft = drafts.get(id) ?? emptyChatDraft();
    drafts.set(id, draft);
    return draft;
  }

  /** Running sends go on, and can still be watched and stopped. */
  function reset() {
    conversations.value = [];
    messages.value = [];
    currentConversationId.value = undefined;
    currentBotId.value = undefined;
    drafts.clear();
  }

  /** Lists the conversations of another agent. Of the drafts only that of the conversation on screen outlives it. */
  async function selectBot(botId: string) {
    const id = currentConversationId.value;
    const draft = currentDraft.value;
    reset();
    if (id && draft) drafts.set(id, draft);
    await fetchConversations(botId);
  }

  return {
    conversations,
    messages,
    currentConversationId,
    currentBotId,
    currentConversation,
    currentDraft,
    streaming,
    isConversationStreaming,
    isRequestCanceled,
    fetchConversations,
    createConversation,
    updateConversationModel,
    updateConversationImageModel,
    updateTitle,
    deleteConversation,
    selectConversation,
    sendMessage,
    cancel,
    reset,
    selectBot,
    listenTitleUpdates: () => api.chat.onTitleUpdated(({ conversationId, title }) => change(conversationId, { title })),
    stopListenTitleUpdates: () => api.chat.offTitleUpdated(),
    listenAppendMessage: () => api.chat.onAppendMessage(appendMessage),
    stopListenAppendMessage: () => api.chat.offAppendMessage(),
  };
});
