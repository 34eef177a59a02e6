// Each frame has its own palette, so frames are encoded side by side and their bytes joined into the file.
import { applyPalette, GIFEncoder, quantize } from 'gifenc';
import { createSurface, fitWithin } from '#shell/pictures/surface';

export interface GifFrameOptions {
  delay: number;
  loop: boolean;
  paletteSize: number;
  isFirst: boolean;
  isLast: boolean;
}

const PREVIEW_SIZE = 240;
const RESTORE_BACKGROUND = 2;

const pixelsOf = (context: OffscreenCanvasRenderingContext2D) =>
  context.getImageData(0, 0, context.canvas.width, context.canvas.height);

/** The frame's piece of the file, and its piece of a small twin: the page would stall on showing the whole one. */
export function encodeGifFrame(context: OffscreenCanvasRenderingContext2D, options: GifFrameOptions) {
  const { delay, loop, paletteSize, isFirst, isLast } = options;
  const pixels = pixelsOf(context);
  const palette = quantize(pixels.data, paletteSize);

  function write({ data, width, height }: ImageData) {
    const encoder = GIFEncoder({ auto: false });
    if (isFirst) encoder.writeHeader();
    const frame = { palette, delay, dispose: RESTORE_BACKGROUND, first: isFirst, repeat: loop ? 0 : -1 };
    encoder.writeFrame(applyPalette(data, palette), width, height, frame);
    if (isLast) encoder.finish();
    return encoder.bytes();
  }

  const small = createSurface(fitWithin(pixels, PREVIEW_SIZE));
  small.drawImage(context.canvas, 0, 0, small.canvas.width, small.canvas.height);
  return { whole: write(pixels), small: write(pixelsOf(small)) };
}
