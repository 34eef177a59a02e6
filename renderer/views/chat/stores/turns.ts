// Sends messages, and follows every turn to its end: also those that another page has begun.
import { type Ref, shallowReactive } from 'vue';
import type { AppendedChatMessage, ChatAttachment, ChatSendRequest } from '#common/chat';
import { messageOf } from '#common/errors';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import type { Messages } from './messages';
import { createSend, endReply, followEvent, resumeSend, type Send } from './sends';
import { failureText, provisionalMessage } from './shownMessage';

/** Lists that take the place of the agent's own for one message */
type Overrides = Partial<Record<'kbCategoryIds' | 'skillIds' | 'mcpIds' | 'promptSkillDirs', string[]>>;

/** An empty list would stand for "none", not for the agent's own. */
const filled = (list?: string[]) => (list?.length ? [...list] : undefined);

export function useTurns(currentBotId: Ref<string | undefined>, sends: Map<string, Send>, shown: Messages) {
  const { currentConversationId } = shown;
  const account = useCloudAuthStore();
  const canceledRequestIds = shallowReactive(new Set<string>());

  // Those of before this page was loaded: their pictures may still be on the way.
  void api.chat.invoke('getCanceledRequests').then((ids) => {
    for (const id of ids) canceledRequestIds.add(id);
  });

  const refreshBalances = () => void account.refreshBalancesThrottled().catch(() => {});
  const isRequestCanceled = (id?: string) => Boolean(id) && canceledRequestIds.has(id as string);

  /** The send for whose end a conversation waits */
  function awaitedSend(conversationId: string): Send | undefined {
    const send = sends.get(conversationId);
    return send?.state === 'unseen' ? undefined : send;
  }
  const isConversationStreaming = (id: string) => Boolean(awaitedSend(id));

  /** Completes when the turn is over and its stored messages are on screen. */
  async function sendMessage(text: string, attachments: ChatAttachment[] = [], overrides: Overrides = {}) {
    const conversationId = currentConversationId.value;
    const botId = currentBotId.value;
    if (!conversationId || !botId) return;
    const question = provisionalMessage(conversationId, 'user', { content: text, attachments });
    const send = createSend(conversationId, { question });
    shown.addSend(send, question);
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
    await follow(send, api.chat.invoke('sendMessage', request));
  }

  /** Takes up the turns that this page has not begun: they outlive the window that has. */
  async function joinTurns() {
    for (const turn of await api.chat.invoke('getRunningTurns')) {
      if (isConversationStreaming(turn.conversationId)) continue;
      void follow(resumeSend(turn), endOfTurn(turn.requestId));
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

  /** Shows how a turn goes. Its end brings the id of the message that closes it. */
  async function follow(send: Send, end: Promise<string | undefined>) {
    const { conversationId, requestId } = send;
    const replaced = awaitedSend(conversationId);
    if (replaced) canceledRequestIds.add(replaced.requestId);
    sends.set(conversationId, send);
    const stopFollowing = api.chat.onStream((event) => {
      if (event.conversationId !== conversationId || (event.requestId && event.requestId !== requestId)) return;
      if (event.type === 'aborted' || !canceledRequestIds.has(requestId)) followEvent(send, event);
    });
    let refusal: string | undefined;
    try {
      send.replyId = await end;
    } catch (error) {
      refusal = failureText(messageOf(error));
    }
    stopFollowing();
    endReply(send, refusal);
    if (sends.get(conversationId) !== send) return; // a newer send has taken over
    refreshBalances();
    if (refusal) {
      sends.delete(conversationId); // nothing of it is stored
      return;
    }
    try {
      const isOpen = conversationId === currentConversationId.value;
      if (isOpen) await (replaced ? shown.load(conversationId) : shown.loadTurn(send));
    } finally {
      send.state = 'unseen'; // where it was seen, it is forgotten by now
    }
  }

  /** Stops the running reply. Nothing that arrives later is shown. */
  async function cancel(conversationId = currentConversationId.value): Promise<boolean> {
    if (!conversationId) return false;
    const requestId = awaitedSend(conversationId)?.requestId;
    if (requestId) canceledRequestIds.add(requestId);
    return api.chat.invoke('cancel', conversationId, requestId);
  }

  /** A picture that a turn has ordered comes after its end. */
  function appendMessage(appended: AppendedChatMessage) {
    if (isRequestCanceled(appended.requestId)) return;
    shown.addStored(appended);
    refreshBalances();
  }

  return { isConversationStreaming, isRequestCanceled, sendMessage, joinTurns, cancel, appendMessage };
}
