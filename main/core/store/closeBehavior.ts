import { getSetting } from './settings';

type CloseBehavior = 'minimize' | 'close-window';

/** What the close button does; read at every close. */
export function getWindowCloseBehavior(): CloseBehavior {
  try {
    return getSetting('window_close_behavior') === 'minimize' ? 'minimize' : 'close-window';
  } catch {
    return 'close-window'; // a window over an unreadable store must still close
  }
}
