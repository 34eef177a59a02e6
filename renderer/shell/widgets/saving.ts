import { ref } from 'vue';
import { messageOf } from '#common/errors';
import { showMessage } from '../controls/overlays/messageBox';
import { translateError } from '../errorMessages';

/** How a form is saved: `write` sends it. When that fails the user reads why, and the form stays as it is. */
export function useSaving(name: string, write: () => Promise<unknown>, onSaved: () => void) {
  const saving = ref(false);

  async function save() {
    if (saving.value) return;
    saving.value = true;
    try {
      await write();
      onSaved();
    } catch (error) {
      console.error(`${name} error:`, error);
      void showMessage(`保存失败: ${translateError(messageOf(error))}`);
    }
    saving.value = false;
  }

  return { saving, save };
}
