/*
 * Holds the slicing settings and derives the slices from them. The picture and the trim give the
 * area, the mode gives the cuts along each axis, and both together give the slices, all recomputed
 * when a setting changes. Edits of free lines start from the lines as shown and are written back
 * through `store`. A new picture resets everything but the mode and the parts.
 */
import { computed, reactive, watch } from 'vue';
import type { Size } from '#shell/pictures/surface';
import {
  evenCuts,
  fixedCuts,
  normalizedFreeCuts,
  seededCuts,
  slicesOf,
  type Trim,
  trimmed,
  withAddedCut,
  withMovedCut,
} from './slices';

export type Mode = 'grid' | 'free' | 'horizontal' | 'vertical' | 'fixed';
/** Vertical lines cut "x", horizontal ones "y". */
export type Axis = 'x' | 'y';

const NO_TRIM: Trim = { top: 0, right: 0, bottom: 0, left: 0 };
const USUAL_TILE = 500;

const forBothAxes = <Value>(make: (axis: Axis) => Value) => ({ x: make('x'), y: make('y') });

/** The settings of the slicing tool, and the slices that they make of the picture */
export function useSlicing(image: () => Size | undefined) {
  const settings = reactive({
    mode: 'grid' as Mode,
    /** Columns and rows, shared by the grid, the strips and the first free lines */
    parts: { x: 3, y: 3 },
    tile: { x: USUAL_TILE, y: USUAL_TILE },
    trimEnabled: false,
    trim: { ...NO_TRIM },
  });
  /** As last edited: a trim pushes lines aside only for as long as it lasts. */
  const stored = reactive<Record<Axis, number[]>>({ x: [], y: [] });
  // Tells lines that were cleared on purpose from lines never seeded, as both are empty lists.
  let freeInitialized = false;

  // Without a picture the area is empty, and so is the list of slices.
  const area = computed(() =>
    trimmed(image() ?? { width: 0, height: 0 }, settings.trimEnabled ? settings.trim : undefined),
  );
  const freeCuts = computed(() => forBothAxes((axis) => normalizedFreeCuts(area.value[axis], stored[axis])));

  function cutsAlong(axis: Axis) {
    const { mode, parts, tile } = settings;
    if (mode === 'free') return freeCuts.value[axis];
    if (mode === 'fixed') return fixedCuts(area.value[axis], tile[axis]);
    // Horizontal strips span the full width, so "x" stays in one part and only "y" is cut;
    // vertical ones the reverse.
    const isWhole = mode === (axis === 'x' ? 'horizontal' : 'vertical');
    return evenCuts(area.value[axis], isWhole ? 1 : parts[axis]);
  }
  const slices = computed(() => slicesOf(area.value, forBothAxes(cutsAlong)));

  // An axis that is not passed keeps its stored lines.
  function store(cuts: Partial<typeof stored>) {
    Object.assign(stored, cuts);
    freeInitialized = true;
  }

  const resetFreeCutsFromGrid = () => store(forBothAxes((axis) => seededCuts(area.value[axis], settings.parts[axis])));
  const clearFreeCuts = () => store({ x: [], y: [] });
  // The index counts the lines shown, not the stored ones, which may differ in order and number.
  const removeCut = (axis: Axis, index: number) => store({ [axis]: freeCuts.value[axis].toSpliced(index, 1) });

  function addCut(axis: Axis) {
    const cuts = withAddedCut(area.value[axis], freeCuts.value[axis]);
    // With no gap of at least 40 pixels, nothing is stored.
    if (cuts) store({ [axis]: cuts });
  }

  function moveCut(axis: Axis, index: number, position: number) {
    store({ [axis]: withMovedCut(area.value[axis], freeCuts.value[axis], index, position) });
  }

  function resetTrim() {
    settings.trim = { ...NO_TRIM };
  }

  function setMode(mode: Mode) {
    settings.mode = mode;
    if (mode === 'free' && !freeInitialized) resetFreeCutsFromGrid();
  }

  watch(image, (size) => {
    if (!size) return;
    // A picture of 1700 by 600 starts with tiles of 500 by 200. Below three pixels this is 0,
    // which `fixedCuts` takes as 1.
    const third = (side: number) => Math.min(USUAL_TILE, Math.floor(side / 3));
    settings.tile = { x: third(size.width), y: third(size.height) };
    settings.trimEnabled = false;
    resetTrim();
    clearFreeCuts();
    // Must follow `clearFreeCuts`, which sets the flag, and precede `setMode`, which in free mode
    // then seeds lines for the new, untrimmed picture.
    freeInitialized = false;
    setMode(settings.mode);
  });

  return {
    settings,
    area,
    freeCuts,
    slices,
    setMode,
    resetTrim,
    addCut,
    moveCut,
    removeCut,
    clearFreeCuts,
    resetFreeCutsFromGrid,
  };
}

export type Slicing = ReturnType<typeof useSlicing>;
