import { showToast } from '#shell/controls/toast';

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error ?? ''));

/** `.catch(toastFailure('保存失败: '))`. The reason stands as it came. */
export const toastFailure = (lead: string) => (error: unknown) => {
  console.error(`[ImageEdit] ${lead}`, error);
  showToast(lead + messageOf(error), { kind: 'error' });
};
