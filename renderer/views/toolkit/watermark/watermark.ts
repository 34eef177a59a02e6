import type { Size } from '#shell/pictures/surface';

/** Row, then column */
export type Anchor = `${'t' | 'c' | 'b'}${'l' | 'c' | 'r'}`;

/** Lengths are pixels of the picture, whatever its size. */
export interface Watermark {
  text: string;
  fontSize: number;
  /** In percent */
  opacity: number;
  color: string;
  bold: boolean;
  shadow: boolean;
  position: Anchor;
  margin: number;
  tile: boolean;
  /** In degrees, clockwise */
  rotation: number;
  tileGap: number;
}

export const DEFAULT_WATERMARK: Watermark = {
  text: '© 我的水印',
  fontSize: 36,
  opacity: 50,
  color: '#ffffff',
  bold: false,
  shadow: true,
  position: 'br',
  margin: 20,
  tile: false,
  rotation: -30,
  tileGap: 180,
};

const SMALLEST_GAP = 50;

/** `y` is the middle of the text. */
export function anchorPlace({ width, height }: Size, { position: [row, column], margin, fontSize }: Watermark) {
  const inset = margin + fontSize / 2;
  const y = row === 'c' ? height / 2 : row === 't' ? inset : height - inset;
  if (column === 'l') return { x: margin, y, align: 'left' } as const;
  if (column === 'r') return { x: width - margin, y, align: 'right' } as const;
  return { x: width / 2, y, align: 'center' } as const;
}

/** The left ends of the copies, from the picture's centre and before the turn. Those that cannot reach it are left out. */
export function tilePlaces({ width, height }: Size, { tileGap, fontSize }: Watermark, textWidth: number) {
  const diagonal = Math.hypot(width, height);
  const reach = diagonal / 2 + 2 * fontSize;
  const step = Math.max(SMALLEST_GAP, tileGap);
  const places = [];
  for (let y = -diagonal; y < diagonal; y += step) {
    for (let x = -diagonal; x < diagonal; x += step + textWidth) {
      const nearestX = Math.max(x, Math.min(0, x + textWidth));
      if (Math.hypot(nearestX, y) <= reach) places.push({ x, y });
    }
  }
  return places;
}

export function paintWatermark(context: OffscreenCanvasRenderingContext2D, size: Size, mark: Watermark) {
  if (!mark.text.trim()) return;
  context.save();
  context.globalAlpha = mark.opacity / 100;
  context.fillStyle = mark.color;
  context.font = `${mark.bold ? 'bold ' : ''}${mark.fontSize}px sans-serif`;
  context.textBaseline = 'middle';
  if (mark.shadow) {
    const scale = context.getTransform().a; // shadows take no notice of it by themselves
    context.shadowColor = 'rgba(0,0,0,0.5)';
    context.shadowBlur = 4 * scale;
    context.shadowOffsetX = scale;
    context.shadowOffsetY = scale;
  }
  if (mark.tile) {
    context.translate(size.width / 2, size.height / 2);
    context.rotate((mark.rotation * Math.PI) / 180);
    context.textAlign = 'left';
    for (const { x, y } of tilePlaces(size, mark, context.measureText(mark.text).width))
      context.fillText(mark.text, x, y);
  } else {
    const { x, y, align } = anchorPlace(size, mark);
    context.textAlign = align;
    context.fillText(mark.text, x, y);
  }
  context.restore();
}
