// Work that takes time: pictures, videos, cut-outs. What has become of it follows from the clock when someone asks.
import type { Account, Hold } from './accounts';
import type { Call, Routes } from './http/call';
import { readControl } from './http/controlFields';
import { Refusal } from './http/errors';
import { isNumber, isText, oneOf, optional } from './http/fields';
import type { State } from './state';
import { chargeHold } from './wallet';

type TaskKind = 'image' | 'video' | 'matting';

export interface Task {
  id: string;
  kind: TaskKind;
  account: Account;
  hold: Hold;
  /** What the balance log says about it. */
  remark: string;
  startedAt: number;
  endedAt?: number;
  /** Absent while the clock decides; set by its end or by a control request. */
  status?: string;
  progress?: number;
  error?: string;
  /** From before the start: counted in `usedBefore`. */
  isSeeded?: boolean;
}

const STATUSES: Record<TaskKind, [string, ...string[]]> = {
  image: ['queued', 'running', 'completed', 'failed'],
  video: ['pending', 'submitting', 'submitted', 'running', 'completed', 'failed', 'canceled'],
  matting: ['processing', 'completed', 'failed'],
};

const FINAL = ['completed', 'failed', 'canceled'];

export function isFinal(task: Task): boolean {
  return task.status !== undefined && FINAL.includes(task.status);
}

/** Sets what became of a task. What completes is paid for, what fails or is canceled costs nothing. */
export function setTask(task: Task, status: string, endedAt = Date.now()): void {
  task.status = status;
  task.endedAt = FINAL.includes(status) ? endedAt : undefined;
  if (status === 'completed') chargeHold(task.account, task.hold, task.remark);
  else if (FINAL.includes(status)) task.account.holds.delete(task.hold);
}

/** The task keeps what was set aside for it, beyond the end of the request that asked. */
export function startTask<T extends Task>(state: State, task: Omit<T, 'startedAt'>): T {
  const hold = { ...task.hold };
  task.account.holds.delete(task.hold);
  task.account.holds.add(hold);
  const started = { ...task, hold, startedAt: Date.now() } as T;
  state.tasks.set(started.id, started);
  return started;
}

/** Ends what is due. Runs before anything is read, or work that nobody asks for would never be charged. */
export function settleTasks(state: State): void {
  for (const task of state.tasks.values()) {
    const end = task.startedAt + state.timing[`${task.kind}_ms`];
    if (task.status === undefined && end <= Date.now()) setTask(task, 'completed', end);
  }
}

/** The status and progress (0 to 100) of a task at this moment. */
export function stageOf(state: State, task: Task): { status: string; progress: number } {
  const part = (Date.now() - task.startedAt) / state.timing[`${task.kind}_ms`];
  const stages = STATUSES[task.kind].filter((status) => !FINAL.includes(status));
  const stage = stages[Math.floor(part * 20)] ?? stages.at(-1) ?? ''; // those before the last one pass quickly
  const progress = task.status === 'completed' ? 100 : Math.min(99, Math.floor(part * 100));
  return { status: task.status ?? stage, progress: task.progress ?? progress };
}

/** This account's work of a kind since a moment that counts for its quota. */
export function countTasks(state: State, account: Account, kind: TaskKind, since: number): number {
  const isCounted = (task: Task) =>
    !task.isSeeded && task.status !== 'failed' && task.status !== 'canceled' && task.startedAt >= since;
  return [...state.tasks.values()].filter((task) => task.account === account && task.kind === kind && isCounted(task))
    .length;
}

function controlTask(call: Call, id: string): object {
  const task = call.state.tasks.get(id);
  if (!task) throw new Refusal(404, `There is no task "${id}"`);
  const control = readControl(call.body(), {
    status: oneOf(...STATUSES[task.kind]),
    progress: optional(isNumber),
    error: optional(isText),
  });
  task.progress = control.progress;
  task.error = control.error;
  setTask(task, control.status);
  return { ok: true };
}

export const taskRoutes: Routes = { 'POST /_control/tasks/{id}': controlTask };
