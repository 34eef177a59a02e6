import { deflateRawSync } from 'node:zlib';

export interface ZipEntry {
  name: string;
  data: Buffer;
}

const FORMAT_VERSION = 20;
const STORED = 0;
const DEFLATED = 8;

let crcTable: Uint32Array | undefined;

function makeCrcTable(): Uint32Array {
  return Uint32Array.from({ length: 256 }, (_, index) => {
    let value = index;
    for (let bit = 0; bit < 8; bit += 1) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1;
    return value;
  });
}

export function crc32(bytes: Uint8Array): number {
  crcTable ??= makeCrcTable();
  let crc = -1;
  for (let index = 0; index < bytes.length; index += 1) {
    crc = (crcTable[(crc ^ (bytes[index] as number)) & 0xff] as number) ^ (crc >>> 8);
  }
  return ~crc >>> 0;
}

/** Little-endian fields one after another, each given as its width in bytes and its value, which must fit. */
function fields(...list: [width: 2 | 4, value: number][]): Buffer {
  const buffer = Buffer.alloc(list.reduce((length, [width]) => length + width, 0));
  let offset = 0;
  for (const [width, value] of list) {
    offset = width === 2 ? buffer.writeUInt16LE(value, offset) : buffer.writeUInt32LE(value, offset);
  }
  return buffer;
}

/** Makes a whole ZIP archive in memory; throws when a size or count does not fit into the format's fields. */
export function createZip(entries: ZipEntry[]): Buffer {
  const contents: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { name, data } of entries) {
    const nameBytes = Buffer.from(name);
    const deflated = deflateRawSync(data);
    const isSmaller = deflated.length < data.length;
    const stored = isSmaller ? deflated : data;
    const common = fields(
      [2, FORMAT_VERSION],
      [2, 0], // flags
      [2, isSmaller ? DEFLATED : STORED],
      [4, 0], // time and date
      [4, crc32(data)],
      [4, stored.length],
      [4, data.length],
      [2, nameBytes.length],
      [2, 0], // extra field
    );
    contents.push(fields([4, 0x04034b50]), common, nameBytes, stored);
    directory.push(
      fields([4, 0x02014b50], [2, FORMAT_VERSION]),
      common,
      fields([2, 0], [2, 0], [2, 0], [4, 0], [4, offset]), // comment, disk, attributes inside and outside
      nameBytes,
    );
    offset += 30 + nameBytes.length + stored.length;
  }
  const directorySize = directory.reduce((length, piece) => length + piece.length, 0);
  const end = fields(
    [4, 0x06054b50],
    [4, 0], // disks
    [2, entries.length],
    [2, entries.length],
    [4, directorySize],
    [4, offset],
    [2, 0], // comment
  );
  return Buffer.concat([...contents, ...directory, end]);
}
