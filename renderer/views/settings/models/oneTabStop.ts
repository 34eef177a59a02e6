import { computed, ref } from 'vue';

const STEPS: Record<string, number> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 };

/** Makes many like controls one stop of the Tab key; the arrow keys move among them. `ids` are those in the page. */
export function useOneTabStop(ids: () => string[]) {
  const latest = ref('');
  const stop = computed(() => (ids().includes(latest.value) ? latest.value : ids()[0]));

  function move(event: KeyboardEvent) {
    const step = STEPS[event.key];
    if (!step) return;
    event.preventDefault(); // the list would scroll as well
    const controls = [...(event.currentTarget as Element).querySelectorAll<HTMLElement>('input, button')];
    controls[controls.indexOf(event.target as HTMLElement) + step]?.focus();
  }

  return {
    move,
    /** For the control that stands for an id */
    stopAttributes: (id: string) => ({
      tabindex: id === stop.value ? 0 : -1,
      onFocus: () => {
        latest.value = id;
      },
    }),
  };
}
