import { useTimeoutFn } from '@vueuse/core';
import { createSteps } from './steps';

const MAX_HISTORY = 20;
const SLIDER_PAUSE_MS = 400;

/** The editor's steps, as snapshots of whatever `serialize` answers. It begins with one of the present. */
export function createHistory<Snapshot>(serialize: () => Snapshot) {
  const steps = createSteps(serialize(), MAX_HISTORY);
  /** What a slider has made, which is no step yet */
  let slid: Snapshot | undefined;
  const pause = useTimeoutFn(savePending, SLIDER_PAUSE_MS, { immediate: false });

  /** A slider's last move must not be lost to, nor recorded after, what comes next. */
  function savePending() {
    if (slid) steps.push(slid);
    forgetPending();
  }

  function forgetPending() {
    pause.stop();
    slid = undefined;
  }

  return {
    canUndo: steps.canUndo,
    canRedo: steps.canRedo,
    move: steps.move,
    saveHistory() {
      savePending();
      steps.push(serialize());
    },
    /** One step for a whole drag of a slider */
    saveHistoryDebounced() {
      slid = serialize();
      pause.start();
    },
    savePending,
    restart() {
      forgetPending();
      steps.restart(serialize());
    },
  };
}
