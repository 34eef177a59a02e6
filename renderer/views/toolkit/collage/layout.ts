import { clamp } from '#common/numbers';
import type { Size } from '#shell/pictures/surface';
import { fitInto, type Point, type Rect, type Scene, type Source } from '../painting/scene';

export type Template = 'horizontal' | 'vertical' | 'grid2x2' | 'grid3x3' | 'mosaic';

interface Spacing {
  template: Template;
  gap: number;
  padding: number;
  outputWidth: number;
}

export interface Collage extends Spacing {
  radius: number;
  bgColor: string;
  cropToFill: boolean;
}

interface Layout extends Size {
  slots: Rect[];
}

/** How the user has moved and zoomed the picture in a slot; offsets are pixels of the output. */
export interface Adjustment {
  offsetX: number;
  offsetY: number;
  scale: number;
}

export const UNADJUSTED: Adjustment = { offsetX: 0, offsetY: 0, scale: 1 };

/** No browser encodes a higher picture. */
const MOST_HEIGHT = 65_535;

type Cell = [column: number, row: number, span?: number];

const square = (side: number) =>
  Array.from({ length: side * side }, (_, at): Cell => [at % side, Math.floor(at / side)]);
// biome-ignore format: the large square, the two at its right, the three below
const MOSAIC: Cell[] = [[0, 0, 2], [2, 0], [2, 1], [0, 2], [1, 2], [2, 2]];

/** Every template is a grid of equal cells, which are squares unless a factor gives their height. */
function gridOf(template: Template, sizes: readonly Size[]): { columns: number; cells: Cell[]; heightFactor?: number } {
  switch (template) {
    case 'horizontal': {
      const heightFactor = Math.min(...sizes.map(({ width, height }) => height / width));
      return { columns: sizes.length, cells: sizes.map((_, at) => [at, 0]), heightFactor };
    }
    case 'vertical': {
      const heightFactor = Math.min(...sizes.map(({ width, height }) => width / height)); // width over height, on purpose
      return { columns: 1, cells: sizes.map((_, at) => [0, at]), heightFactor };
    }
    case 'grid2x2':
      return { columns: 2, cells: square(2) };
    case 'grid3x3':
      return { columns: 3, cells: square(3) };
    case 'mosaic':
      return { columns: 3, cells: MOSAIC };
  }
}

/** For at least one picture */
export function computeLayout(sizes: readonly Size[], { template, gap, padding, outputWidth }: Spacing): Layout {
  const { columns, cells, heightFactor } = gridOf(template, sizes);
  const cellWidth = (outputWidth - 2 * padding - gap * (columns - 1)) / columns;
  const cellHeight = heightFactor ? Math.round(cellWidth * heightFactor) : cellWidth;
  const slots = cells.map(([column, row, span = 1]) => ({
    x: padding + column * (cellWidth + gap),
    y: padding + row * (cellHeight + gap),
    w: span * cellWidth + (span - 1) * gap,
    h: span * cellHeight + (span - 1) * gap,
  }));
  return { width: outputWidth, height: Math.round(Math.max(...slots.map(({ y, h }) => y + h)) + padding), slots };
}

/** What the user has to change before the layout can be painted */
export function layoutProblem({ slots, height }: Layout) {
  if (slots.some(({ w, h }) => w < 1 || h < 1))
    return '每格不足 1 像素，请减小间距或外边距、加大输出宽度，或移除部分图片';
  if (height > MOST_HEIGHT) return `拼图高度超过 ${MOST_HEIGHT} 像素，请减小输出宽度、移除部分图片，或换一个模板`;
  return undefined;
}

/** -1 beside the slots */
export function findSlotAt(slots: Rect[], point: Point) {
  return slots.findIndex(({ x, y, w, h }) => point.x >= x && point.x <= x + w && point.y >= y && point.y <= y + h);
}

export function zoomed(adjustment: Adjustment, wheelDelta: number): Adjustment {
  return { ...adjustment, scale: clamp(adjustment.scale * 0.999 ** wheelDelta, 0.3, 6) };
}

export function collageScene(
  pictures: readonly Source[],
  collage: Collage,
  adjustments: readonly (Adjustment | undefined)[],
): Scene {
  const { width, height, slots } = computeLayout(pictures, collage);
  const layers = slots.flatMap((slot, index) => {
    const picture = pictures[index];
    if (!picture) return [];
    const { offsetX, offsetY, scale } = adjustments[index] ?? UNADJUSTED;
    const fitted = fitInto(picture, slot, collage.cropToFill ? 'cover' : 'contain', scale);
    const place = { ...fitted, x: fitted.x + offsetX, y: fitted.y + offsetY };
    return { bytes: picture.bytes, place, clip: { ...slot, radius: collage.radius } };
  });
  return { width, height, background: collage.bgColor, layers };
}
