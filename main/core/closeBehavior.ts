export type CloseBehavior = 'minimize' | 'close-window';

/** What the close button does; read at every close. */
export function getWindowCloseBehavior(): CloseBehavior {
  return 'close-window';
}
