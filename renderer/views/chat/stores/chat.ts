import { defineStore } from 'pinia';
import { computed, reactive, ref, shallowReactive } from 'vue';
import { useConversations } from './conversations';
import { type ChatDraft, emptyChatDraft } from './drafts';
import { useMessages } from './messages';
import type { Send } from './sends';
import { useTurns } from './turns';

/** The conversations of the chosen agent, the messages of the open one, and every reply on its way. */
export const useChatStore = defineStore('chat', () => {
  const currentBotId = ref<string>();
  /** The latest of each conversation, until its stored messages have been shown */
  const sends = shallowReactive(new Map<string, Send>());

  const shown = useMessages(sends);
  const turns = useTurns(currentBotId, sends, shown);
  const list = useConversations(currentBotId, turns.joinTurns);
  const drafts = reactive(new Map<string, ChatDraft>());

  const { currentConversationId } = shown;
  const streaming = computed(() => turns.isConversationStreaming(currentConversationId.value ?? ''));
  const currentConversation = computed(() =>
    list.conversations.value.find(({ id }) => id === currentConversationId.value),
  );
  const currentDraft = computed(() => drafts.get(currentConversationId.value ?? ''));

  async function selectConversation(id: string) {
    if (!drafts.has(id)) drafts.set(id, emptyChatDraft());
    // Asked in this order, a turn that ends meanwhile is either joined or among the messages.
    await Promise.all([turns.joinTurns(), shown.open(id)]);
  }

  async function deleteConversation(id: string) {
    await list.remove(id);
    if (currentConversationId.value === id) shown.close();
    drafts.delete(id);
  }

  /** Lists the conversations of another agent. Of the drafts only that of the conversation on screen outlives it. */
  async function selectBot(botId: string) {
    const id = currentConversationId.value;
    const draft = currentDraft.value;
    reset();
    if (id && draft) drafts.set(id, draft);
    await list.fetchConversations(botId);
  }

  /** Running sends go on, and can still be watched and stopped. */
  function reset() {
    currentBotId.value = undefined;
    list.conversations.value = [];
    shown.close();
    drafts.clear();
  }

  return {
    currentBotId,
    selectBot,
    reset,

    conversations: list.conversations,
    fetchConversations: list.fetchConversations,
    createConversation: list.createConversation,
    updateConversationModel: list.updateConversationModel,
    updateConversationImageModel: list.updateConversationImageModel,
    updateTitle: list.updateTitle,
    deleteConversation,
    listenTitleUpdates: list.listenTitleUpdates,
    stopListenTitleUpdates: list.stopListenTitleUpdates,

    currentConversationId,
    currentConversation,
    selectConversation,
    messages: shown.messages,
    listenAppendMessage: () => api.chat.onAppendMessage(turns.appendMessage),
    stopListenAppendMessage: () => api.chat.offAppendMessage(),

    streaming,
    isConversationStreaming: turns.isConversationStreaming,
    isRequestCanceled: turns.isRequestCanceled,
    sendMessage: turns.sendMessage,
    cancel: turns.cancel,

    currentDraft,
  };
});
