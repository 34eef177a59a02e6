import { shallowReactive } from 'vue';

interface MessageBoxOptions {
  title?: string;
  confirmText?: string;
  cancelText?: string;
  /** The action deletes or ends something. */
  danger?: boolean;
}

export interface MessageBox extends MessageBoxOptions {
  id: number;
  text: string;
  asks: boolean;
  answer: (confirmed: boolean) => void;
}

/** What `UiHost` shows, one after the other */
export const messageBoxes = shallowReactive<MessageBox[]>([]);
let lastId = 0;

function openBox(text: string, asks: boolean, options: MessageBoxOptions) {
  return new Promise<boolean>((resolve) => {
    const box: MessageBox = {
      ...options,
      id: ++lastId,
      text,
      asks,
      answer(confirmed) {
        messageBoxes.splice(messageBoxes.indexOf(box), 1);
        resolve(confirmed);
      },
    };
    messageBoxes.push(box);
  });
}

/** A message that the user has to close. */
export async function showMessage(text: string) {
  await openBox(text, false, {});
}

/** Resolves with whether the user confirmed. */
export function askToConfirm(text: string, options: MessageBoxOptions = {}) {
  return openBox(text, true, options);
}
