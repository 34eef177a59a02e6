import { onBeforeUnmount, type Ref, ref, watch } from 'vue';
import { isFirstClick } from '../clicks';
import { giveFocus, placesAround } from './focusPlace';

/**
 * Layers are what lies over the page: dialogs, the lightbox, movable panels. A modal layer makes everything opened
 * before it `inert`, and nothing else; so whatever opens later, from wherever, can be used, and the layer beneath
 * stays open.
 */
interface LayerOptions {
  /** Everything beneath rests while this layer is open. */
  modal: boolean;
  /** Above every other layer, and never inert */
  onTop?: boolean;
  /** Moves the focus into the layer when it opens (default true) */
  takeFocus?: boolean;
  /** Who gets the focus when the layer closes; otherwise whoever had it before */
  returnFocusTo?: () => HTMLElement | null | undefined;
  /** Called for Escape while this is the topmost layer. Without it the key does nothing. */
  onEscape?: () => void;
  /** Called for a click on the layer's own element, the free space around its panel, while nothing lies above it. */
  onOutsideClick?: () => void;
}

interface Layer {
  element: HTMLElement;
  options: LayerOptions;
  returnFocusTo: Element | null;
  placesAround: Element[];
}

const layers: Layer[] = [];

// A menu is gone when the dialog that it opened closes, so its button takes the focus back.
let lastFocused: Element | null = null;
function rememberFocus({ target }: FocusEvent) {
  if (target instanceof Element && !target.closest('[role="menu"]')) lastFocused = target;
}

const topmost = () => layers.findLast(({ options }) => !options.onTop);

function updateInert() {
  const highestModal = layers.findLastIndex((layer) => layer.options.modal);
  const page = document.getElementById('app');
  if (page) page.inert = highestModal >= 0;
  for (const [index, layer] of layers.entries()) {
    layer.element.inert = index < highestModal && !layer.options.onTop;
  }
}

/*
 * Later is higher. Layers that must stay on top, and popups beside a control, start from levels of their own; a layer
 * that is opened from inside a popup lies above it.
 */
const POPUPS = 1_000_000;
const ON_TOP = 2_000_000;
let opened = 0;

function nextLevel(base: number) {
  opened += 1;
  return base + opened;
}

function open(element: HTMLElement, options: LayerOptions) {
  // A press inside that ends outside, as when selecting text, is no click outside.
  let pressedOutside = false;
  element.addEventListener('pointerdown', (event) => {
    pressedOutside = event.target === element;
  });
  element.addEventListener('click', (event) => {
    // A double click on the button that opened the layer ends beside its panel.
    if (!pressedOutside || event.target !== element || !isFirstClick(event)) return;
    if (options.onTop || topmost()?.element === element) options.onOutsideClick?.();
  });
  // The press that opened the layer may still be held: its repeats must not press what the focus moves to.
  element.addEventListener('keydown', (event) => {
    if (event.repeat && event.key === 'Enter' && !(event.target instanceof HTMLTextAreaElement)) event.preventDefault();
  });
  element.dataset.dismissableLayer = ''; // a popover stays open while the user works in a layer opened from inside it
  const isInPopup = Boolean(document.activeElement?.closest('.ui-popup'));
  element.style.zIndex = String(nextLevel(options.onTop ? ON_TOP : isInPopup ? POPUPS : 0));
  layers.push({ element, options, returnFocusTo: lastFocused, placesAround: placesAround(lastFocused) });
  if (layers.length === 1) document.addEventListener('keydown', closeOnEscape);
  updateInert();
  if (options.takeFocus === false) return;
  const control = element.querySelector<HTMLElement>('[data-autofocus]');
  const panel = element.querySelector<HTMLElement>('[tabindex="-1"]');
  (control ?? panel ?? element).focus({ preventScroll: true });
}

function close(element: HTMLElement) {
  const index = layers.findIndex((layer) => layer.element === element);
  const [layer] = layers.splice(index, 1);
  if (layers.length === 0) document.removeEventListener('keydown', closeOnEscape);
  updateInert();
  const focused = document.activeElement;
  const focusIsLost = !focused || focused === document.body || element.contains(focused);
  const next = layer?.options.returnFocusTo?.() ?? layer?.returnFocusTo;
  if (focusIsLost && layer && next) giveFocus(next, layer.placesAround);
}

/** For a popup: whether a layer that was opened from inside it still stands. */
export const isBeneathLayer = (zIndex: number) =>
  layers.some(({ element, options }) => !options.onTop && Number(element.style.zIndex) > zIndex);

function isBeneathPopup(element: HTMLElement) {
  const popups = [...document.querySelectorAll<HTMLElement>('.ui-popup')];
  return popups.some((popup) => Number(popup.style.zIndex) > Number(element.style.zIndex));
}

function closeOnEscape(event: KeyboardEvent) {
  if (event.key !== 'Escape' || event.repeat || event.defaultPrevented || event.isComposing) return;
  const focused = layers.find(({ element, options }) => options.onTop && element.contains(event.target as Node));
  const layer = focused ?? topmost();
  if (!layer || isBeneathPopup(layer.element)) return; // an open menu or list closes by itself
  event.stopPropagation();
  layer.options.onEscape?.();
}

/** The element is a layer for as long as it is in the page. It must be teleported to `body`. */
export function useLayer(element: Readonly<Ref<HTMLElement | null>>, options: LayerOptions) {
  let current: HTMLElement | null = null;
  function follow(next: HTMLElement | null) {
    if (current) close(current);
    current = next;
    if (next) open(next, options);
  }
  document.addEventListener('focusin', rememberFocus);
  watch(element, follow, { flush: 'post' });
  onBeforeUnmount(() => follow(null));
}

/** The z-index for a menu, list or popover, made anew each time it opens. Its element has the class `ui-popup`. */
export function usePopupLevel(isOpen: Ref<boolean>) {
  const zIndex = ref(0);
  watch(
    isOpen,
    (open) => {
      if (open) zIndex.value = nextLevel(POPUPS);
    },
    { immediate: true, flush: 'sync' },
  );
  return zIndex;
}
