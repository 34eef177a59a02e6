import { shallowReactive } from 'vue';

interface ToastOptions {
  kind?: 'success' | 'error' | 'warning' | 'info';
  /** One small button, such as "打开" */
  action?: { label: string; run: () => void };
  /** Milliseconds; errors and toasts with a button stay longer by default. */
  duration?: number;
}

export interface Toast extends ToastOptions {
  id: number;
  text: string;
}

/** What `UiHost` shows, oldest first */
export const toasts = shallowReactive<Toast[]>([]);
const MOST_SHOWN = 4;
let lastId = 0;

export function showToast(text: string, options: ToastOptions = {}) {
  const same = toasts.findIndex((toast) => toast.text === text && toast.kind === options.kind);
  if (same >= 0) toasts.splice(same, 1);
  toasts.push({ ...options, id: ++lastId, text });
  if (toasts.length > MOST_SHOWN) toasts.shift();
}

export function hideToast(id: number) {
  const index = toasts.findIndex((toast) => toast.id === id);
  if (index >= 0) toasts.splice(index, 1);
}
