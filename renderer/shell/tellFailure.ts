import { messageOf } from '#common/errors';
import { showToast } from './controls/overlays/toast';
import { translateError } from './errorMessages';

/** `.catch(toastFailure('保存失败: '))`. The reason stands as it came, unless it is to be explained. */
export const toastFailure =
  (lead: string, explain = (reason: string) => reason) =>
  (error: unknown) => {
    console.error(lead, error);
    showToast(lead + explain(messageOf(error)), { kind: 'error' });
  };

/** For actions that show nothing else of their own: `store.remove(id).catch(tellFailure('删除失败'))`. */
export const tellFailure = (what: string) => toastFailure(`${what}：`, translateError);
