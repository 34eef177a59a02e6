import { onActivated, onDeactivated, ref } from 'vue';

/** False while the tab around the caller is kept alive but left. What it has teleported does not leave by itself. */
export function useIsShown() {
  const isShown = ref(true);
  onActivated(() => {
    isShown.value = true;
  });
  onDeactivated(() => {
    isShown.value = false;
  });
  return isShown;
}
