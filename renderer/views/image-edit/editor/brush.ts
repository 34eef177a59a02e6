// Free-hand painting, for the draw tool and for the mask.

import { type FabricObject, PencilBrush } from 'fabric';
import { computed, shallowRef, watch } from 'vue';
import { clamp } from '#common/numbers';
import type { Editor } from './editor';
import { type Role, TOP_LEFT } from './objects';

export interface BrushStyle {
  width: number;
  color: string;
  /** Of the cursor */
  ringColor: string;
  role: Role;
  onStroke(): void;
}

/** The browser shows no larger picture as a cursor. */
const LARGEST_CURSOR = 128;

function buildBrushCursor(wanted: number, color: string) {
  const diameter = Math.round(clamp(wanted, 6, 256));
  const side = diameter + 4;
  const circle = (radius: number, look: string) => `<circle cx="${side / 2}" cy="${side / 2}" r="${radius}" ${look}/>`;
  const svg = [
    `<svg xmlns="http://www.w3.org/2000/svg" width="${side}" height="${side}" fill="none">`,
    circle(diameter / 2, 'stroke="#fff" stroke-width="2.5"'),
    circle(diameter / 2, `stroke="${color}" stroke-width="1.2"`),
    circle(1.5, `fill="${color}"`),
    '</svg>',
  ];
  return { side, image: `data:image/svg+xml;base64,${btoa(svg.join(''))}` };
}

/** Painted piece by piece, a translucent stroke would darken where the pieces overlap. */
class EvenBrush extends PencilBrush {
  override needsFullRender = () => true;
}

export type Brush = ReturnType<typeof createBrush>;

export function createBrush({ canvas, view, dress }: Editor) {
  const styleOf = shallowRef<() => BrushStyle | undefined>();
  const style = computed(() => styleOf.value?.());
  const ring = computed(
    () => style.value && buildBrushCursor(style.value.width * view.value[0], style.value.ringColor),
  );
  const largeRing = computed(() => (ring.value && ring.value.side > LARGEST_CURSOR ? ring.value : undefined));
  const pencil = new EvenBrush(canvas);
  canvas.freeDrawingBrush = pencil;

  function updateBrush() {
    canvas.isDrawingMode = Boolean(style.value);
    if (!style.value || !ring.value) return dropStroke();
    pencil.width = style.value.width;
    pencil.color = style.value.color;
    const middle = Math.round(ring.value.side / 2);
    canvas.freeDrawingCursor = largeRing.value
      ? 'crosshair'
      : `url("${ring.value.image}") ${middle} ${middle}, crosshair`;
    canvas.setCursor(canvas.freeDrawingCursor);
  }
  watch([style, ring], updateBrush, { flush: 'sync' });

  const dropStroke = () => canvas.clearContext(canvas.contextTop);

  function takeStroke(stroke: FabricObject) {
    if (!style.value) return;
    const centre = stroke.getCenterPoint();
    stroke.set(TOP_LEFT).setPositionByOrigin(centre, 'center', 'center');
    dress(stroke, style.value.role).setCoords();
    style.value.onStroke();
  }
  canvas.on('path:created', ({ path }) => takeStroke(path));

  return {
    /** A ring too large for a cursor, which the page has to move with the pointer */
    largeRing,
    /** From now on drags paint as `wanted` says, whenever it answers a style. */
    pickUp(wanted: () => BrushStyle | undefined) {
      styleOf.value = wanted;
    },
    putDown() {
      styleOf.value = undefined;
    },
  };
}
