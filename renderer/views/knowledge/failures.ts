import { messageOf } from '#common/errors';
import { showMessage } from '#shell/controls/overlays/messageBox';

/** For what the user asked for: `sync().catch(showFailure('同步失败'))`. */
export const showFailure = (what: string) => (error: unknown) => {
  void showMessage(`${what}: ${messageOf(error)}`);
};

/** For loads: the page goes on showing what it had. */
export function logFailure(error: unknown) {
  console.error('[knowledge]', error);
}
