// Tells a picture's size from the first bytes of its file, without decoding it.
import { closeSync, openSync, readSync, statSync } from 'node:fs';

export interface ImageProbe {
  width: number;
  height: number;
  /** The file's length in bytes. */
  size: number;
}

const HEADER_BYTES = 32768;
const SMALLEST_FILE = 12;
/** One for all probes: a folder import makes thousands. */
const buffer = Buffer.alloc(HEADER_BYTES);

/** Never fails: what cannot be found out is 0. */
export function probeImage(filePath: string): ImageProbe {
  const probe = { width: 0, height: 0, size: 0 };
  try {
    probe.size = statSync(filePath).size;
    if (probe.size < SMALLEST_FILE) return probe;
    const file = openSync(filePath, 'r');
    try {
      readDimensions(buffer.subarray(0, readSync(file, buffer, 0, HEADER_BYTES, 0)), probe);
    } finally {
      closeSync(file);
    }
  } catch {
    // the probe holds what was found so far
  }
  return probe;
}

/** Stops at a field that lies behind the end of the header, by failing; what stands before it has been noted. */
function readDimensions(header: Buffer, found: ImageProbe): void {
  const text = (start: number, end: number) => header.toString('latin1', start, end);
  if (text(0, 4) === '\x89PNG') {
    found.width = header.readUInt32BE(16);
    found.height = header.readUInt32BE(20);
  } else if (text(0, 3) === 'GIF') {
    found.width = header.readUInt16LE(6);
    found.height = header.readUInt16LE(8);
  } else if (text(0, 2) === 'BM') {
    found.width = header.readInt32LE(18);
    found.height = Math.abs(header.readInt32LE(22));
  } else if (text(0, 4) === 'RIFF' && text(8, 12) === 'WEBP') {
    readWebp(header, found);
  } else if (text(0, 2) === '\xff\xd8') {
    readJpeg(header, found);
  }
}

function readWebp(header: Buffer, found: ImageProbe): void {
  const at = (index: number) => header[index] ?? 0;
  switch (header.toString('latin1', 12, 16)) {
    case 'VP8 ':
      found.width = header.readUInt16LE(26) & 0x3fff;
      found.height = header.readUInt16LE(28) & 0x3fff;
      break;
    case 'VP8L':
      found.width = 1 + (((at(22) & 0x3f) << 8) | at(21));
      found.height = 1 + (((at(24) & 0x0f) << 10) | (at(23) << 2) | ((at(22) & 0xc0) >> 6));
      break;
    case 'VP8X':
      found.width = 1 + (at(24) | (at(25) << 8) | (at(26) << 16));
      found.height = 1 + (at(27) | (at(28) << 8) | (at(29) << 16));
  }
}

/** Walks from marker to marker until one begins a frame, which holds the size. */
function readJpeg(header: Buffer, found: ImageProbe): void {
  let at = 2;
  while (header.length - at >= 10) {
    if (header[at] !== 0xff) {
      at++;
      continue;
    }
    while (header[at] === 0xff) at++;
    const marker = header[at++];
    if (marker === undefined) return;
    if (marker === 0xd8 || marker === 0xd9) continue; // these two have no length
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrame) {
      if (header.length - at < 8) return;
      found.height = header.readUInt16BE(at + 3);
      found.width = header.readUInt16BE(at + 5);
      return;
    }
    at += header.readUInt16BE(at);
  }
}
