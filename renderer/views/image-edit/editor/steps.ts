import { computed, shallowRef } from 'vue';

/** A history of at most `limit` states, which always stands at one of them. */
export function createSteps<State>(first: State, limit: number) {
  const entries = shallowRef([first]);
  const index = shallowRef(0);

  /** What could be redone is dropped. */
  function push(state: State) {
    entries.value = [...entries.value.slice(0, index.value + 1), state].slice(-limit);
    index.value = entries.value.length - 1;
  }

  /** Answers the state that it arrives at; nothing at either end. */
  function move(by: -1 | 1): State | undefined {
    const state = entries.value[index.value + by];
    if (state) index.value += by;
    return state;
  }

  function restart(state: State) {
    entries.value = [state];
    index.value = 0;
  }

  return {
    canUndo: computed(() => index.value > 0),
    canRedo: computed(() => index.value < entries.value.length - 1),
    push,
    move,
    restart,
  };
}
