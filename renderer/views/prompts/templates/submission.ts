// What the user can do about the cloud's review of their templates, and what they are told of it.
import { computed, ref } from 'vue';
import type { CloudActionResult } from '#common/cloud/templates';
import { showToast } from '#shell/controls/overlays/toast';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { toastFailure } from '#shell/tellFailure';
import { useCreativeTemplateStore } from './creativeTemplates';

/** Tells how a change of a submission ended, and answers whether it was made. */
async function report(change: Promise<CloudActionResult>, failure: string, success: (compressed?: boolean) => string) {
  // There are two kinds of failure. A rejected call goes to toastFailure with the prefix; an
  // answer whose ok is false is told below, with its own error text or else the general one.
  const result = await change.catch(toastFailure(`${failure}：`));
  if (result?.ok) showToast(success(result.compressed), { kind: 'success' });
  else if (result) showToast(result.error || failure, { kind: 'error' });
  return Boolean(result?.ok);
}

/**
 * submit and withdraw both end in report and resolve to whether the change was made. sync tells
 * its own outcome and resolves to nothing.
 */
export function useSubmission() {
  const store = useCreativeTemplateStore();
  const account = useCloudAuthStore();
  const maySubmit = computed(() => Boolean(account.permissions.inspiration_uploader));
  const syncing = ref(false);

  function submit(id: string, cloudCategoryId: number) {
    const success = (compressed?: boolean) => (compressed ? '已投稿，图片已自动压缩' : '已投稿，请等待云端审核');
    return report(store.submitTemplateToCloud(id, cloudCategoryId), '投稿失败', success);
  }

  function withdraw(id: string) {
    return report(store.withdrawSubmission(id), '撤回失败', () => '已撤回投稿');
  }

  async function sync() {
    syncing.value = true;
    try {
      const result = await store.syncSubmissionStatus();
      // Thrown so that a refusal takes the same path as a rejected call. A missing result is no
      // failure and gets the success toast.
      if (result && !result.ok) throw new Error(result.error);
      showToast('投稿状态已同步', { kind: 'success' });
    } catch (error) {
      toastFailure('同步失败：')(error);
    }
    // The catch keeps the error, so this is reached after a failed sync too.
    syncing.value = false;
  }

  return { maySubmit, syncing, submit, withdraw, sync };
}
