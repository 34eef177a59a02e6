import { messageOf } from '#common/errors';
import { showToast } from './controls/overlays/toast';
import { translateError } from './errorMessages';

/** For actions that show nothing else of their own: `store.remove(id).catch(tellFailure('删除失败'))`. */
export const tellFailure = (what: string) => (error: unknown) => {
  console.error(`${what}:`, error);
  showToast(`${what}：${translateError(messageOf(error))}`, { kind: 'error' });
};
