// Starts each node as soon as all that feed it have ended and a place is free. It wakes only when a node settles.
import type { ScheduledStatus } from '#shell/stores/workflowRun';

interface Schedule {
  /** Every node of the run, each after its predecessors. Those that are "pending" get their ends written here. */
  statuses: Map<string, ScheduledStatus>;
  predecessors: Map<string, string[]>;
  /** How many nodes may be in flight */
  limit: number;
  isCancelled(): boolean;
  /** Does a node's work, and answers how it ended. */
  launch(id: string): Promise<ScheduledStatus>;
  /** Tells a node that it will not start. */
  passOver(id: string, status: 'blocked' | 'skipped'): Promise<void>;
}

/** Ends when nothing is in flight any more, also when it fails: nothing that was started is left behind. */
export async function runSchedule({ statuses, predecessors, limit, isCancelled, launch, passOver }: Schedule) {
  const inFlight = new Map<string, Promise<void>>();
  const failures: unknown[] = [];

  const pending = () => [...statuses.keys()].filter((id) => statuses.get(id) === 'pending');
  const follows = (id: string, ...wanted: ScheduledStatus[]) =>
    (predecessors.get(id) ?? []).some((source) => wanted.includes(statuses.get(source) ?? 'done'));

  function start(id: string) {
    statuses.set(id, 'running');
    const flight = launch(id).then(
      (status) => void statuses.set(id, status),
      (error) => {
        statuses.set(id, 'error');
        failures.push(error);
      },
    );
    inFlight.set(
      id,
      flight.finally(() => inFlight.delete(id)),
    );
  }

  try {
    while (!failures.length) {
      const due = pending().filter((id) => isCancelled() || !follows(id, 'pending', 'running'));
      const lost = due.filter((id) => isCancelled() || follows(id, 'error', 'blocked'));
      if (lost.length) {
        const status = isCancelled() ? 'skipped' : 'blocked';
        for (const id of lost) statuses.set(id, status);
        await Promise.all(lost.map((id) => passOver(id, status)));
        continue; // nodes may have settled meanwhile, or the user may have pressed stop
      }
      for (const id of due.slice(0, Math.ceil(limit) - inFlight.size)) start(id);
      if (!inFlight.size) break;
      await Promise.race(inFlight.values());
    }
  } finally {
    await Promise.all(inFlight.values());
  }
  if (failures.length) throw failures[0];
}
