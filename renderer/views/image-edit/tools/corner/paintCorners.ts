import { type Region, roundedRectPath } from '#shell/pictures/surface';
import type { CornerSettings } from './cornerSettings';

function innerBox({ left, top, width, height }: Region, padding: CornerSettings['padding'], pixel: number): Region {
  return {
    left: left + (width * padding.left) / 100,
    top: top + (height * padding.top) / 100,
    width: Math.max(pixel, (width * (100 - padding.left - padding.right)) / 100),
    height: Math.max(pixel, (height * (100 - padding.top - padding.bottom)) / 100),
  };
}

interface Painting {
  settings: CornerSettings;
  /** The whole picture, in the context's units */
  frame: Region;
  /** One of the picture's pixels in these units */
  pixel: number;
  /** Paints the picture as if it filled the frame. */
  paintPicture(): void;
}

/** Screen and export are both painted here, so the preview shows what saving writes. The context must be empty. */
export function paintCorners(
  context: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D,
  { settings, frame, pixel, paintPicture }: Painting,
) {
  const inner = innerBox(frame, settings.padding, pixel);
  context.save();
  context.clip(roundedRectPath(inner, (corner) => settings.radius[corner] * pixel));
  context.translate(inner.left, inner.top);
  context.scale(inner.width / frame.width, inner.height / frame.height);
  context.translate(-frame.left, -frame.top);
  paintPicture();
  context.restore();

  if (settings.backgroundMode !== 'color') return;
  context.save();
  context.globalCompositeOperation = 'destination-over'; // afterwards, or stickers would blend with it
  context.fillStyle = settings.backgroundColor;
  context.fillRect(frame.left, frame.top, frame.width, frame.height);
  context.restore();
}
