import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import type { ToolApprovalRequest } from '#common/chat';

/** Tool calls that wait for the user's consent, the newest last. Made when the pages boot: calls wait on any page. */
export const useApprovalStore = defineStore('approvals', () => {
  const requests = shallowRef<ToolApprovalRequest[]>([]);
  const current = computed(() => requests.value.at(-1));

  api.chat.onToolApproval((request) => {
    requests.value = [...requests.value, request];
  });

  function respond({ request_id }: ToolApprovalRequest, approved: boolean) {
    requests.value = requests.value.filter((request) => request.request_id !== request_id);
    return api.chat.invoke('respondToolApproval', request_id, approved);
  }

  /** The turn that asked is over. */
  function withdraw(conversationId: string) {
    requests.value = requests.value.filter((request) => request.conversation_id !== conversationId);
  }

  return { current, respond, withdraw };
});
