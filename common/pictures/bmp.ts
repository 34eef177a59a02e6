// Decodes uncompressed BMP files, which the image library of the back end cannot read.

interface Pixels {
  width: number;
  height: number;
  /** Four bytes a pixel: red, green, blue, alpha; rows from the top. */
  data: Uint8Array;
}

const CORE_HEADER = 12;
const INFO_HEADER = 40;
/** From this header on, the colour masks belong to the header and know transparency. */
const MASKED_HEADER = 56;
const UNCOMPRESSED = 0;
const BIT_FIELDS = [3, 6];

export function isBmp(bytes: Uint8Array): boolean {
  return bytes[0] === 0x42 && bytes[1] === 0x4d;
}

/** Fails for a file that is damaged, cut off or compressed. */
export function decodeBmp(bytes: Uint8Array): Pixels {
  const file = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (!isBmp(bytes) || bytes.length < 26) throw new Error('Not a BMP file');
  const headerSize = file.getUint32(14, true);
  const isCore = headerSize === CORE_HEADER;
  if (!isCore && (headerSize < INFO_HEADER || bytes.length < 14 + headerSize)) throw new Error('Unknown BMP header');

  const width = isCore ? file.getUint16(18, true) : file.getInt32(18, true);
  const signedHeight = isCore ? file.getUint16(20, true) : file.getInt32(22, true);
  const height = Math.abs(signedHeight); // a negative one: the rows begin at the top
  const depth = file.getUint16(isCore ? 24 : 28, true);
  const compression = isCore ? UNCOMPRESSED : file.getUint32(30, true);
  const hasMasks = BIT_FIELDS.includes(compression) && depth >= 16;
  if (compression !== UNCOMPRESSED && !hasMasks) throw new Error('Compressed BMP files are not supported');

  const start = file.getUint32(10, true);
  const stride = Math.ceil((width * depth) / 32) * 4;
  if (width <= 0 || height === 0 || start + stride * height > bytes.length) throw new Error('Damaged BMP file');

  const isPlain = depth === 24 || (depth === 32 && !hasMasks);
  const layout = { file, headerSize, depth, compression, start, hasMasks };
  const readPixel = depth <= 8 ? paletteReader(layout) : isPlain ? bgrReader(file, depth / 8) : maskReader(layout);
  const data = new Uint8Array(width * height * 4);
  const target = new DataView(data.buffer);
  for (let y = 0; y < height; y++) {
    const row = start + (signedHeight < 0 ? y : height - 1 - y) * stride;
    for (let x = 0; x < width; x++) target.setUint32((y * width + x) * 4, readPixel(row, x));
  }
  makeOpaqueWhenBlank(data);
  return { width, height, data };
}

interface Layout {
  file: DataView;
  headerSize: number;
  depth: number;
  compression: number;
  start: number;
  hasMasks: boolean;
}

/** Answers the pixel at column `x` of the row that begins at `row`, as one number: 0xRRGGBBAA. */
type PixelReader = (row: number, x: number) => number;

const opaque = (blue: number, green: number, red: number) => ((red << 24) | (green << 16) | (blue << 8) | 0xff) >>> 0;

function bgrReader(file: DataView, bytesPerPixel: number): PixelReader {
  return (row, x) => {
    const at = row + x * bytesPerPixel;
    return opaque(file.getUint8(at), file.getUint8(at + 1), file.getUint8(at + 2));
  };
}

function paletteReader({ file, headerSize, depth, start }: Layout): PixelReader {
  if (![1, 2, 4, 8].includes(depth)) throw new Error(`BMP files with ${depth} bits a pixel are not supported`);
  const entrySize = headerSize === CORE_HEADER ? 3 : 4;
  const first = 14 + headerSize;
  const named = headerSize === CORE_HEADER ? 0 : file.getUint32(46, true);
  const count = Math.min(named || 2 ** depth, 2 ** depth, Math.floor((start - first) / entrySize));
  const colours = Array.from({ length: Math.max(count, 0) }, (_, index) => {
    const at = first + index * entrySize;
    return opaque(file.getUint8(at), file.getUint8(at + 1), file.getUint8(at + 2));
  });
  const mask = 2 ** depth - 1;
  return (row, x) => {
    const bit = x * depth;
    const index = (file.getUint8(row + (bit >> 3)) >> (8 - depth - (bit & 7))) & mask;
    return colours[index] ?? 0xff;
  };
}

function maskReader({ file, headerSize, depth, compression, hasMasks }: Layout): PixelReader {
  if (depth !== 16 && depth !== 32) throw new Error(`BMP files with ${depth} bits a pixel are not supported`);
  let masks = depth === 16 ? [0x7c00, 0x3e0, 0x1f, 0] : [0xff0000, 0xff00, 0xff, 0];
  if (hasMasks) {
    const hasAlpha = headerSize >= MASKED_HEADER || compression === 6;
    masks = [54, 58, 62, 66].map((at, index) => (index < 3 || hasAlpha ? file.getUint32(at, true) : 0));
  }
  const [red, green, blue, alpha] = masks.map(channelReader) as [Channel, Channel, Channel, Channel];
  const isOpaque = masks[3] === 0;
  const bytesPerPixel = depth / 8;
  return (row, x) => {
    const at = row + x * bytesPerPixel;
    const value = depth === 16 ? file.getUint16(at, true) : file.getUint32(at, true);
    const transparency = isOpaque ? 0xff : alpha(value);
    return ((red(value) << 24) | (green(value) << 16) | (blue(value) << 8) | transparency) >>> 0;
  };
}

type Channel = (value: number) => number;

/** Reads the bits under a mask as a number from 0 to 255. */
function channelReader(mask: number): Channel {
  if (mask === 0) return () => 0;
  const shift = 31 - Math.clz32(mask & -mask);
  const largest = mask >>> shift;
  return (value) => Math.round((((value & mask) >>> shift) * 255) / largest);
}

/** Many programs leave the alpha bytes at 0 and mean an ordinary picture. */
function makeOpaqueWhenBlank(data: Uint8Array): void {
  for (let at = 3; at < data.length; at += 4) if (data[at] !== 0) return;
  for (let at = 3; at < data.length; at += 4) data[at] = 0xff;
}
