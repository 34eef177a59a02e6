// The browser's own filters: those of the canvas library cut off whatever lies beyond 4096 pixels.
import { createSurface, type Region, type Size } from '#shell/pictures/surface';

export type FilterPreset = 'grayscale' | 'sepia' | 'invert';
export type FilterKey = 'brightness' | 'contrast' | 'saturation' | 'blur';

/** The sliders' values, and the presets in the order in which they were pressed */
export type Filters = Readonly<Record<FilterKey, number> & { presets: readonly FilterPreset[] }>;

export const NO_FILTERS: Filters = { brightness: 0, contrast: 0, saturation: 0, blur: 0, presets: [] };

/** At the slider's end. It is a share of the longer side, so that screen and export look alike. */
const STRONGEST_BLUR = 0.02;

const blurRadius = ({ blur }: Filters, { width, height }: Size) =>
  (blur / 100) * STRONGEST_BLUR * Math.max(width, height);

/** The value of a context's `filter`, for the picture drawn at that size */
export function buildFilterPipeline(filters: Filters, drawn: Size): string {
  const levels = { brightness: filters.brightness, contrast: filters.contrast, saturate: filters.saturation };
  const steps = Object.entries(levels).flatMap(([name, level]) => (level ? `${name}(${100 + level}%)` : []));
  if (filters.blur) steps.push(`blur(${blurRadius(filters, drawn)}px)`);
  return [...steps, ...filters.presets.map((preset) => `${preset}(1)`)].join(' ') || 'none';
}

interface Painting {
  picture: ImageBitmap;
  /** Where the picture goes, in whole pixels */
  box: Region;
  /** How much of the context can be seen, from its origin */
  visible: Size;
  filters: Filters;
}

export function paintFiltered(context: OffscreenCanvasRenderingContext2D, painting: Painting) {
  const { picture, box, filters } = painting;
  context.save();
  context.filter = buildFilterPipeline(filters, box);
  if (filters.blur) {
    const margin = Math.ceil(3 * blurRadius(filters, box));
    const widened = widenEdges(painting, margin);
    context.beginPath();
    context.rect(box.left, box.top, box.width, box.height);
    context.clip();
    context.drawImage(widened, -margin, -margin);
    widened.close();
  } else {
    context.drawImage(picture, box.left, box.top, box.width, box.height);
  }
  context.restore();
}

/** A blur takes what lies around the picture for transparent and would fade its edges: the outermost pixels go on. */
function widenEdges({ picture, box, visible }: Painting, margin: number) {
  const context = createSurface({ width: visible.width + 2 * margin, height: visible.height + 2 * margin });
  context.translate(margin, margin);
  const spansOf = (pixels: number, start: number, length: number) => [
    { from: 0, count: 1, to: start - margin, length: margin },
    { from: 0, count: pixels, to: start, length },
    { from: pixels - 1, count: 1, to: start + length, length: margin },
  ];
  for (const x of spansOf(picture.width, box.left, box.width)) {
    for (const y of spansOf(picture.height, box.top, box.height)) {
      context.imageSmoothingEnabled = x.count > 1 && y.count > 1;
      context.drawImage(picture, x.from, y.from, x.count, y.count, x.to, y.to, x.length, y.length);
    }
  }
  return context.canvas.transferToImageBitmap();
}
