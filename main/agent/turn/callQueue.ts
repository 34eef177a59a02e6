// When the calls of one answer run: those that may build on each other one after another, all others beside them.
import { trackTurnWork } from './runningTurns';

export interface Outcome {
  text: string;
  /** It has failed or did not run, and a later `delete` may rely on what it was to do. */
  isUndone: boolean;
  hasOrderedImage: boolean;
}

export type Run = () => Promise<Outcome>;

export type CallQueue = ReturnType<typeof createCallQueue>;

/** Nothing runs before `catchUp` or `finish`. */
export function createCallQueue(conversationId: string) {
  const planned: Run[] = [];
  const begun: Promise<Outcome>[] = [];
  let last: Promise<unknown> = Promise.resolve();
  let hasUndone = false;

  function runInOrder(run: Run): Promise<Outcome> {
    const outcome = last.then(run).then((outcome) => {
      hasUndone ||= outcome.isUndone;
      return outcome;
    });
    last = outcome;
    return outcome;
  }

  function begin() {
    for (const run of planned.splice(0)) {
      const outcome = run();
      trackTurnWork(conversationId, outcome);
      begun.push(outcome);
    }
  }

  return {
    add: (run: Run, isInOrder: boolean) => planned.push(isInOrder ? () => runInOrder(run) : run),
    /** Whether one of the calls in order has left something undone; those that have not ended don't count yet. */
    hasUndone: () => hasUndone,
    /** Settles when the calls in order that were added so far have ended. */
    async catchUp() {
      begin();
      await last;
    },
    finish() {
      begin();
      return Promise.all(begun);
    },
  };
}
