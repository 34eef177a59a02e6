// Asks the cloud about the followed tasks, one request at a time. Its timer rests while there is nothing to ask.

import type { CloudVideoTask } from '#common/cloud/video';
import { oneAtATime } from '#common/queues';
import { CloudRefusal } from '#shell/cloud/request';
import { currentLogin } from '#shell/cloud/token';
import { noteUnknown, polledTasks } from '#views/video/tasks/unfinished';

const POLL_INTERVAL_MS = 6000;

/** What the cloud says of a task: its state, or why it knows no such task */
export type TaskReport = { task: CloudVideoTask } | { unknown: string };

/** Answers whether the task is still to be followed. */
type Follower = (report: TaskReport) => Promise<boolean>;

interface PollerSetting {
  refresh(taskId: string): Promise<{ task?: CloudVideoTask }>;
  wait(ms: number): Promise<void>;
  untilSignedIn(): Promise<unknown>;
}

export function createVideoPoller({ refresh, wait, untilSignedIn }: PollerSetting) {
  const followers = new Map<string, Follower>();
  const inTurn = oneAtATime();
  let isTicking = false;

  async function ask(taskId: string): Promise<TaskReport | undefined> {
    const login = currentLogin();
    try {
      const { task } = await refresh(taskId);
      return task && { task };
    } catch (error) {
      if (!(error instanceof CloudRefusal) || error.status !== 404) throw error;
      noteUnknown(taskId, login);
      return { unknown: error.message };
    }
  }

  async function update(taskId: string) {
    await untilSignedIn();
    const report = followers.has(taskId) && (await ask(taskId));
    if (!report || (await followers.get(taskId)?.(report))) return;
    followers.delete(taskId);
    polledTasks.delete(taskId);
  }

  /** Behind the refreshes that are on their way. One that fails is made up for by the next tick. */
  function pokeOnce(taskId: string): Promise<void> {
    return inTurn(() => update(taskId)).catch((error) =>
      console.warn('[useVideoTaskPolling] refresh failed:', taskId, error),
    );
  }

  async function tick() {
    isTicking = true;
    while (followers.size) {
      await wait(POLL_INTERVAL_MS);
      for (const taskId of [...followers.keys()]) await pokeOnce(taskId);
    }
    isTicking = false;
  }

  /** A task that is followed already gets this follower instead of its earlier one. */
  function register(taskId: string, follower: Follower) {
    followers.set(taskId, follower);
    polledTasks.add(taskId);
    if (!isTicking) void tick();
  }

  return { register, pokeOnce };
}
