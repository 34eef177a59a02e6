// One slot for every backup and restore: only one of them runs at a time.
import type { BackupProgressEvent } from '#common/installation/backup';
import { registerBackgroundWork } from '#main/core/gate';

export type OnProgress = (event: BackupProgressEvent) => void;

export interface CancelableToken {
  /** The user asks to stop, which a task hears only in some of its steps. Also aborts with `ended`. */
  cancelled: AbortSignal;
  /** The application quits or its files are about to move, which ends every step at once. */
  ended: AbortSignal;
}

interface Task {
  kind: 'backup' | 'restore';
  cancel: AbortController;
  end: AbortController;
  done: Promise<unknown>;
}

let current: Task | undefined;

export function isTaskRunning(): boolean {
  return Boolean(current);
}

export class CancelledError extends Error {
  constructor(message = '操作已取消') {
    super(message);
  }
}

export async function runInSlot<T>(kind: Task['kind'], run: (token: CancelableToken) => Promise<T>): Promise<T> {
  if (current) throw new Error('已有备份或恢复任务正在进行，请先取消或等待完成');
  const [cancel, end] = [new AbortController(), new AbortController()];
  const running = Promise.resolve({ cancelled: cancel.signal, ended: end.signal }).then(run);
  current = { kind, cancel, end, done: running.catch(() => {}) };
  try {
    return await running;
  } finally {
    current = undefined;
  }
}

/** Answers whether there was a task to cancel. */
export function cancelCurrent(): boolean {
  current?.cancel.abort(new CancelledError(current.kind === 'restore' ? '恢复已取消' : undefined));
  return Boolean(current);
}

registerBackgroundWork({
  pause() {
    const task = current;
    cancelCurrent();
    task?.end.abort(task.cancel.signal.reason);
    return task?.kind === 'backup' && task.done; // a restore may be the very one that waits for this pause
  },
});
