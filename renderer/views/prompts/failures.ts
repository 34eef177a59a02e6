// These pages show the message of a failed call as it came.
import { showToast } from '#shell/controls/toast';

export function messageOf(error: unknown, fallback = ''): string {
  return (error instanceof Error ? error.message : String(error ?? '')) || fallback;
}

/** `store.remove(id).catch(showFailure('删除失败'))` */
export const showFailure = (what: string) => (error: unknown) => {
  showToast(`${what}：${messageOf(error)}`, { kind: 'error' });
};
