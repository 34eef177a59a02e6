import { onBeforeUnmount, type Ref, watch } from 'vue';

/**
 * Layers are what lies over the page: dialogs, the lightbox, movable panels. A modal layer makes everything opened
 * before it `inert`, and nothing else; so whatever opens later, from wherever, can be used, and the layer beneath
 * stays open.
 */
export interface LayerOptions {
  /** Everything beneath rests while this layer is open. */
  modal: boolean;
  /** Above every other layer, and never inert */
  onTop?: boolean;
  /** Moves the focus into the layer when it opens (default true) */
  takeFocus?: boolean;
  /** Called for Escape while this is the topmost layer. Without it the key does nothing. */
  onEscape?: () => void;
  /** Called for a click on the layer's own element, the free space around its panel. */
  onOutsideClick?: () => void;
}

interface Layer {
  element: HTMLElement;
  options: LayerOptions;
  returnFocusTo: Element | null;
}

const layers: Layer[] = [];

function updateInert() {
  const highestModal = layers.findLastIndex((layer) => layer.options.modal);
  const page = document.getElementById('app');
  if (page) page.inert = highestModal >= 0;
  for (const [index, layer] of layers.entries()) {
    layer.element.inert = index < highestModal && !layer.options.onTop;
  }
}

function zIndexFor(element: HTMLElement, onTop = false) {
  const start = onTop ? 600 : 100;
  const others = layers.filter((layer) => layer.element !== element && Boolean(layer.options.onTop) === onTop);
  return Math.max(start, ...others.map((layer) => Number(layer.element.style.zIndex))) + 1;
}

function open(element: HTMLElement, options: LayerOptions) {
  // A press inside that ends outside, as when selecting text, is no click outside.
  let pressedOutside = false;
  element.addEventListener('pointerdown', (event) => {
    pressedOutside = event.target === element;
  });
  element.addEventListener('click', (event) => {
    if (pressedOutside && event.target === element) options.onOutsideClick?.();
  });
  element.style.zIndex = String(zIndexFor(element, options.onTop));
  layers.push({ element, options, returnFocusTo: document.activeElement });
  if (layers.length === 1) document.addEventListener('keydown', closeOnEscape);
  updateInert();
  if (options.takeFocus === false) return;
  const target =
    element.querySelector<HTMLElement>('[data-autofocus]') ?? element.querySelector<HTMLElement>('[tabindex="-1"]');
  target?.focus({ preventScroll: true });
}

function close(element: HTMLElement) {
  const index = layers.findIndex((layer) => layer.element === element);
  const [layer] = layers.splice(index, 1);
  if (layers.length === 0) document.removeEventListener('keydown', closeOnEscape);
  updateInert();
  const focused = document.activeElement;
  const focusIsLost = !focused || focused === document.body || element.contains(focused);
  if (focusIsLost && layer?.returnFocusTo instanceof HTMLElement) layer.returnFocusTo.focus({ preventScroll: true });
}

function closeOnEscape(event: KeyboardEvent) {
  if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
  if (document.querySelector('.ui-popup')) return; // the open menu or list closes by itself
  const focused = layers.find(({ element, options }) => options.onTop && element.contains(event.target as Node));
  const layer = focused ?? layers.findLast(({ options }) => !options.onTop);
  if (!layer) return;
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
  watch(element, follow, { flush: 'post' });
  onBeforeUnmount(() => follow(null));
}

/** Whether a modal layer covers the page: its own shortcuts rest meanwhile. */
export function isPageCovered() {
  return layers.some((layer) => layer.options.modal);
}
