/*
 * Keeps the scale and offset of a picture and turns buttons, wheel, double clicks and drags into
 * changes of them. Zooming adjusts the offset along with the scale so that a chosen point stays
 * put; dragging moves the offset alone. The view reads the result as a CSS transform, which fits
 * these sums as long as the picture's own origin is the middle of the window.
 */
import { computed, ref } from 'vue';
import { clamp } from '#common/numbers';

const MIN_SCALE = 0.1;
const MAX_SCALE = 12;
/** A press that moves no further is a click. */
const CLICK_TOLERANCE = 3;

/** Calls `onMove` until the button is released, wherever that happens. */
export function followPointer(press: PointerEvent, onMove: (event: PointerEvent) => void, onEnd = () => {}) {
  // Read at once, because an event loses its `currentTarget` after dispatch.
  const element = press.currentTarget as HTMLElement;
  // Passed whole as the listener options, from which the browser reads `signal`; one abort thus
  // removes both listeners.
  const gesture = new AbortController();
  element.setPointerCapture(press.pointerId);
  element.addEventListener('pointermove', onMove, gesture);
  element.addEventListener(
    'lostpointercapture',
    () => {
      gesture.abort();
      onEnd();
    },
    gesture,
  );
}

/** Zoom and pan of a picture in the middle of the window. Points are counted from there. */
export function useZoom() {
  const scale = ref(1);
  // Offset in screen pixels: the transform translates outside the scale, so zoom does not multiply
  // it.
  const tx = ref(0);
  const ty = ref(0);
  const isPanning = ref(false);
  // Outlasts the release until the next press, so that a double click can still ask about it.
  let hasMoved = false;

  function reset() {
    scale.value = 1;
    tx.value = 0;
    ty.value = 0;
    isPanning.value = false;
  }

  /** The point stays where it is. */
  function zoomAt(factor: number, x = 0, y = 0) {
    const next = clamp(scale.value * factor, MIN_SCALE, MAX_SCALE);
    if (next === scale.value) return;
    // Taken after clamping: from 10 by 1.25 the scale stops at 12, and the offset must grow by
    // 1.2. For a point at 100, doubling from scale 1 moves the offset from 0 to -100, and -100 + 2
    // * 100 is 100 again.
    const ratio = next / scale.value;
    tx.value = x - (x - tx.value) * ratio;
    ty.value = y - (y - ty.value) * ratio;
    scale.value = next;
  }

  const zoomAtPointer = (factor: number, { clientX, clientY }: MouseEvent) =>
    zoomAt(factor, clientX - innerWidth / 2, clientY - innerHeight / 2);

  function startPan(press: PointerEvent) {
    if (press.button !== 0) return;
    // Moves are measured from the press, not from the event before, so no rounding adds up.
    const start = { x: tx.value, y: ty.value };
    hasMoved = false;
    isPanning.value = true;
    followPointer(
      press,
      ({ clientX, clientY }) => {
        const [x, y] = [clientX - press.clientX, clientY - press.clientY];
        if (Math.max(Math.abs(x), Math.abs(y)) > CLICK_TOLERANCE) hasMoved = true;
        tx.value = start.x + x;
        ty.value = start.y + y;
      },
      () => {
        isPanning.value = false;
      },
    );
  }

  const percent = computed(() => Math.round(scale.value * 100));

  return {
    percent,
    reset,
    zoomIn: () => zoomAt(1.25),
    zoomOut: () => zoomAt(1 / 1.25),
    zoomByWheel: (event: WheelEvent) => zoomAtPointer(event.deltaY < 0 ? 1.15 : 1 / 1.15, event),
    // Compares the rounded percentage, so tiny remainders from zooming in and out still count as
    // full size.
    toggleByDoubleClick(event: MouseEvent) {
      if (hasMoved) return;
      if (percent.value === 100) zoomAtPointer(2, event);
      else reset();
    },
    startPan,
    style: computed(() => ({
      transform: `translate(${tx.value}px, ${ty.value}px) scale(${scale.value})`,
      transitionDuration: isPanning.value ? '0s' : undefined,
    })),
  };
}
