import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import type { ToolApprovalRequest } from '#common/chat';

/** Tool calls that wait for the user's consent, the newest last. Made when the pages boot: calls wait on any page. */
export const useApprovalStore = defineStore('approvals', () => {
  const requests = shallowRef<ToolApprovalRequest[]>([]);
  const current = computed(() => requests.value.at(-1));

  function withdraw(id: string) {
    requests.value = requests.value.filter(({ request_id }) => request_id !== id);
  }

  api.chat.onToolApproval((request) => {
    requests.value = [...requests.value, request];
  });
  api.chat.onToolApprovalEnded(withdraw);
  void api.chat.invoke('repeatToolApprovals'); // what was asked before this page was loaded

  function respond({ request_id }: ToolApprovalRequest, approved: boolean) {
    withdraw(request_id);
    return api.chat.invoke('respondToolApproval', request_id, approved);
  }

  return { current, respond };
});
