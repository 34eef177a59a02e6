import { nextTick, onBeforeUnmount, onMounted, type Ref } from 'vue';
import { giveFocus, placesAround } from '../controls/overlays/focusPlace';

/** A form that opens in its page takes the focus, and gives it back when it closes. */
export function useFormFocus(form: Readonly<Ref<HTMLElement | null>>) {
  const opener = document.activeElement;
  onMounted(() => {
    form.value?.scrollIntoView({ block: 'nearest' });
    form.value?.querySelector<HTMLElement>('input, textarea')?.focus({ preventScroll: true });
  });
  onBeforeUnmount(async () => {
    // The button of an empty page goes before its form comes.
    const returnTo = opener === document.body ? form.value : opener;
    const places = placesAround(form.value);
    await nextTick();
    const isFree = document.activeElement === document.body; // unless another form has opened in its place
    if (isFree && returnTo) giveFocus(returnTo, places);
  });
}
