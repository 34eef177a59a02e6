/**
 * Defines the ready-made sticker shapes as SVG markup and turns any of them into a data URL. A
 * preset holds only what goes inside the root element, mostly written by the small helpers for
 * filled paths, lines and discs. Where the markup says `currentColor`, it takes the preset's
 * default colour, which shapeToDataUrl sets on the root.
 */
interface Shape {
  id: string;
  label: string;
  defaultColor: string;
  /** On a grid of 24 by 24, in the current colour */
  inner: string;
}

const filled = (path: string) => `<path d="${path}" fill="currentColor"/>`;
/**
 * The round caps are needed for more than looks: the dots of the question and exclamation marks
 * are strokes only 0.01 long, and the caps make them visible.
 */
const line = (path: string, color: string, width: number) =>
  `<path d="${path}" fill="none" stroke="${color}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;
const disc = (radius: number) => `<circle cx="12" cy="12" r="${radius}" fill="currentColor"/>`;
/**
 * The disc comes first, since SVG paints later elements on top and it would otherwise hide the
 * sign.
 */
const badge = (sign: string, width: number) => disc(10) + line(sign, '#fff', width);

export const SHAPE_PRESETS: Shape[] = [
  { id: 'circle', label: '圆形', defaultColor: '#ef4444', inner: disc(9) },
  {
    id: 'square',
    label: '方块',
    defaultColor: '#3b82f6',
    inner: '<rect x="3" y="3" width="18" height="18" rx="3" fill="currentColor"/>',
  },
  { id: 'triangle', label: '三角', defaultColor: '#f59e0b', inner: filled('M12 3 22 21H2z') },
  {
    id: 'star',
    label: '五角星',
    defaultColor: '#fbbf24',
    inner: filled('M12 2.3l2.9 6.6 7.1.7-5.3 4.8 1.5 7L12 17.8l-6.2 3.6 1.5-7L2 9.6l7.1-.7z'),
  },
  {
    id: 'heart',
    label: '心形',
    defaultColor: '#ec4899',
    inner: filled('M12 21 3.9 12.9a5.5 5.5 0 0 1 7.8-7.8l.3.3.3-.3a5.5 5.5 0 0 1 7.8 7.8z'),
  },
  {
    id: 'bubble',
    label: '气泡',
    defaultColor: '#a855f7',
    inner: filled('M6 3h12a4 4 0 0 1 4 4v6a4 4 0 0 1-4 4h-7l-5 4.5V17a4 4 0 0 1-4-4V7a4 4 0 0 1 4-4z'),
  },
  { id: 'bolt', label: '闪电', defaultColor: '#facc15', inner: filled('M14 2 4 14h6.5L10 22l10-12h-6.5z') },
  {
    id: 'arrow-right',
    label: '右箭头',
    defaultColor: '#10b981',
    inner: line('M4 12h16M13 5l7 7-7 7', 'currentColor', 3),
  },
  { id: 'check', label: '对勾', defaultColor: '#22c55e', inner: badge('M7.5 12.5l3 3 6-6.5', 3) },
  { id: 'cross', label: '叉号', defaultColor: '#ef4444', inner: badge('M8.5 8.5l7 7m0-7-7 7', 3) },
  {
    id: 'question',
    label: '问号',
    defaultColor: '#06b6d4',
    inner: badge('M9.2 9.3a2.8 2.8 0 1 1 4.2 2.4c-.9.5-1.4 1-1.4 1.8M12 17v.01', 2.2),
  },
  { id: 'exclaim', label: '感叹号', defaultColor: '#f97316', inner: badge('M12 7v6M12 17v.01', 2.6) },
];

/** A drawing, so it stays sharp at the size of any photo. */
export function shapeToDataUrl({ defaultColor, inner }: Shape) {
  // Width and height give the image a natural size to be scaled from, and the viewBox stretches
  // the grid of 24 over it, about 10.7 pixels a unit.
  const root = `xmlns="http://www.w3.org/2000/svg" width="256" height="256" viewBox="0 0 24 24"`;
  // The colour has to be in the drawing, because an image loaded from a URL inherits none from the
  // page. btoa throws on characters beyond U+00FF, so `inner` must not contain Chinese text, for
  // example; the label is left out.
  return `data:image/svg+xml;base64,${btoa(`<svg ${root} style="color:${defaultColor}">${inner}</svg>`)}`;
}
