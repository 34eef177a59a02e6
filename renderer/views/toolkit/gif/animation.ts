/*
 * Encodes a list of pictures as one animated GIF. The first listed frame fixes the size, each
 * frame is painted into that size and encoded in a worker, and the resulting pieces are joined in
 * playing order into the file and a small preview.
 */
import { blobToDataUri } from '#shell/pictures/pictureWorker';
import { fitWithin, type Size } from '#shell/pictures/surface';
import { fitInto, type Scene, type Source } from '../painting/scene';
import { inWorker, mapSeveral } from '../painting/work';

export interface Animation {
  delay: number;
  maxSize: number;
  loop: boolean;
  paletteSize: number;
  reversePlay: boolean;
}

/** Even sides, unless that would leave none */
export function gifSize(first: Size, maxSize: number): Size {
  const { width, height } = fitWithin(first, maxSize);
  // 281 becomes 280, while 1 would become 0 and is held at 1.
  const even = (side: number) => Math.max(1, side - (side % 2));
  return { width: even(width), height: even(height) };
}

/** The whole frame, with white where it does not fill the size */
export function frameScene(frame: Source, { width, height }: Size): Scene {
  const place = fitInto(frame, { x: 0, y: 0, w: width, h: height }, 'contain');
  return { width, height, background: '#ffffff', layers: [{ bytes: frame.bytes, place }] };
}

/** The first frame of the list gives the size, also when it is played last. */
export async function encodeGif(frames: readonly Source[], animation: Animation, onFrame: () => void) {
  // What remains in `options`, the delay, loop and palette size, goes to the worker with each
  // frame.
  const { maxSize, reversePlay, ...options } = animation;
  const [first] = frames;
  if (!first) throw new Error('请先添加图片');
  // Taken before any reversal, so the playing direction does not alter the size.
  const size = gifSize(first, maxSize);
  // `toReversed` copies, leaving the caller's list as it was; `index` therefore counts in playing
  // order.
  const pieces = await mapSeveral(reversePlay ? frames.toReversed() : frames, async (frame, index) => {
    // The piece that is first carries the file header and the last one its end mark, so joining
    // the pieces gives one complete file. A single frame is both.
    const place = { isFirst: index === 0, isLast: index === frames.length - 1 };
    const piece = await inWorker('toGifFrame', frameScene(frame, size), { ...options, ...place });
    onFrame();
    return piece;
  });
  const join = (kind: 'whole' | 'small') =>
    new Blob(
      pieces.map((piece) => piece[kind]),
      { type: 'image/gif' },
    );
  // Kept as a blob because `bytes` reports its size, not that of the longer data URL.
  const file = join('whole');
  const [dataUri, preview] = await Promise.all([blobToDataUri(file), blobToDataUri(join('small'))]);
  return { dataUri, preview, bytes: file.size };
}
