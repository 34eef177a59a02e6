import { useTimeoutFn } from '@vueuse/core';
import { createSteps } from './steps';

const MAX_HISTORY = 20;
const SLIDER_PAUSE_MS = 400;

/** The editor's steps, as snapshots of whatever `serialize` answers. It begins with one of the present. */
export function createHistory<Snapshot>(serialize: () => Snapshot) {
  const steps = createSteps(serialize(), MAX_HISTORY);
  const saveHistory = () => steps.push(serialize());
  const pause = useTimeoutFn(saveHistory, SLIDER_PAUSE_MS, { immediate: false });

  /** A slider's last move must not be lost to, nor recorded after, what comes next. */
  function savePending() {
    if (!pause.isPending.value) return;
    pause.stop();
    saveHistory();
  }

  return {
    canUndo: steps.canUndo,
    canRedo: steps.canRedo,
    move: steps.move,
    saveHistory,
    /** One snapshot for a whole drag of a slider */
    saveHistoryDebounced: () => pause.start(),
    savePending,
    restart() {
      pause.stop();
      steps.restart(serialize());
    },
  };
}
