// These pages show the message of a failed call as it came.
import { messageOf } from '#common/errors';
import { showToast } from '#shell/controls/overlays/toast';

/** `store.remove(id).catch(showFailure('删除失败'))` */
export const showFailure = (what: string) => (error: unknown) => {
  showToast(`${what}：${messageOf(error)}`, { kind: 'error' });
};
