/*
 * Keeps the list in a shallow ref, where only a new array makes Vue update, so each change
 * replaces the array. `fetchConversations` chooses the agent and fills the list. The other
 * operations wait for the back end before they change the list, so a failed call leaves it as it
 * was. Pushed titles take the same path through `change`.
 */
import { type Ref, shallowRef } from 'vue';
import type { Conversation, ModelChoice } from '#common/records/conversation';

/** The conversations of the chosen agent, kept in step with what is done to them here. */
export function useConversations(currentBotId: Ref<string | undefined>, joinTurns: () => Promise<void>) {
  const conversations = shallowRef<Conversation[]>([]);

  async function fetchConversations(botId: string) {
    currentBotId.value = botId;
    const [listed] = await Promise.all([api.chat.invoke('listConversations', botId), joinTurns()]);
    // Another agent may have been chosen meanwhile: if `b` follows `a`, the late answer for `a` is
    // dropped.
    if (currentBotId.value === botId) conversations.value = listed;
  }

  function change(id: string, fields: Partial<Conversation>) {
    // An id that is not listed changes nothing. The other entries stay the same objects.
    conversations.value = conversations.value.map((each) => (each.id === id ? { ...each, ...fields } : each));
  }

  async function createConversation(
    botId: string,
    title?: string,
    initialModel?: ModelChoice,
    initialImageModel?: ModelChoice,
  ) {
    const created = await api.chat.invoke('createConversation', botId, title, initialModel, initialImageModel);
    // Listed first, and only while its agent is still chosen; the caller gets it either way.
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

  async function remove(id: string) {
    await api.chat.invoke('deleteConversation', id);
    conversations.value = conversations.value.filter((conversation) => conversation.id !== id);
  }

  return {
    conversations,
    fetchConversations,
    createConversation,
    updateConversationModel,
    updateConversationImageModel,
    updateTitle,
    remove,
    listenTitleUpdates: () => api.chat.onTitleUpdated(({ conversationId, title }) => change(conversationId, { title })),
    stopListenTitleUpdates: () => api.chat.offTitleUpdated(),
  };
}
