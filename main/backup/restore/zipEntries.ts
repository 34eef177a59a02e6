// The entries of a ZIP file. The library understands its headers; the bytes are read here, in large pieces, because its
// own reads of a few kilobytes each take several times as long.
import { type FileHandle, open } from 'node:fs/promises';
import { setImmediate } from 'node:timers/promises';
import { createInflateRaw, inflateRawSync } from 'node:zlib';
import { CHUNK_SIZE, SMALL_FILE, through } from '../chunks';

export interface ZipEntry {
  name: string;
  modified: Date;
  isExecutable: boolean;
  packing: 'stored' | 'deflated' | 'unknown';
  packedSize: number;
  /** Reading fails when there is more. */
  size: number;
  /** Where its header stands, which the content follows */
  start: number;
}

/** The bytes may change with the next call. */
type BytesAt = (position: number, length: number) => Buffer | Promise<Buffer>;

const ENTRIES_AT_ONCE = 100;
const HEADER_LENGTH = 30;

/** The archive closes when the loop over its entries ends, in whatever way. */
export async function* entriesOf(path: string): AsyncGenerator<{ entry: ZipEntry; read: () => AsyncIterable<Buffer> }> {
  const { fromRandomAccessReaderPromise, getFileNameLowLevel, RandomAccessReader } = await import('yauzl');
  const file = await open(path);
  try {
    const bytesAt = readingAhead(file);
    class HeaderReader extends RandomAccessReader {
      override read(buffer: Buffer, offset: number, length: number, at: number, done: (error: Error | null) => void) {
        bytesAt(at, length)
          .then((bytes) => bytes.copy(buffer, offset))
          .then(() => done(null), done);
      }
    }
    const { size } = await file.stat();
    // Left to decode names itself, the library would turn "\" round and refuse some with messages of its own.
    const zip = await fromRandomAccessReaderPromise(new HeaderReader(), size, { decodeStrings: false });
    let count = 0;
    for await (const found of zip.eachEntry()) {
      if (++count % ENTRIES_AT_ONCE === 0) await setImmediate(); // most of them are in memory already
      const name = getFileNameLowLevel(found.generalPurposeBitFlag, found.fileNameRaw, found.extraFields, true);
      const entry: ZipEntry = {
        name,
        modified: found.getLastModDate(),
        isExecutable: ((found.externalFileAttributes >>> 16) & 0o100) !== 0,
        packing: !found.canDecodeFileData() ? 'unknown' : found.isCompressed() ? 'deflated' : 'stored',
        packedSize: found.compressedSize,
        size: found.uncompressedSize,
        start: found.relativeOffsetOfLocalHeader,
      };
      yield { entry, read: () => contentOf(entry, bytesAt) };
    }
  } finally {
    await file.close();
  }
}

export async function* contentOf(entry: ZipEntry, bytesAt: BytesAt): AsyncGenerator<Buffer> {
  const { name, packing, packedSize, size, start } = entry;
  if (packing === 'unknown') throw new Error(`无法读取 ${name}`);
  const header = await bytesAt(start, HEADER_LENGTH);
  const contentStart = start + HEADER_LENGTH + header.readUInt16LE(26) + header.readUInt16LE(28); // behind the name

  async function* packed() {
    for (let done = 0; done < packedSize; done += CHUNK_SIZE) {
      yield await bytesAt(contentStart + done, Math.min(CHUNK_SIZE, packedSize - done));
    }
  }
  async function* inflated() {
    if (Math.max(packedSize, size) > SMALL_FILE) yield* through(packed(), createInflateRaw({ chunkSize: CHUNK_SIZE }));
    else yield inflateRawSync(await bytesAt(contentStart, packedSize), { maxOutputLength: SMALL_FILE });
  }

  let length = 0;
  for await (const chunk of packing === 'stored' ? packed() : inflated()) {
    length += chunk.length;
    if (length > size) throw new Error(`无法读取 ${name}`); // it would go on to fill the disk
    yield chunk;
  }
}

/** Keeps the two pieces used last: reading goes to and fro between the directory at the end and the entries. */
function readingAhead(file: FileHandle): (position: number, length: number) => Promise<Buffer> {
  let pieces: { start: number; bytes: Buffer }[] = [];

  async function load(start: number, length: number) {
    const buffer = Buffer.allocUnsafe(Math.max(length, CHUNK_SIZE));
    const { bytesRead } = await file.read(buffer, 0, buffer.length, start);
    if (bytesRead < length) throw new Error('备份文件不完整');
    return { start, bytes: buffer.subarray(0, bytesRead) };
  }

  return async (position, length) => {
    const kept = pieces.find(({ start, bytes }) => start <= position && position + length <= start + bytes.length);
    const piece = kept ?? (await load(position, length));
    pieces = [piece, ...pieces.filter((other) => other !== piece)].slice(0, 2);
    return piece.bytes.subarray(position - piece.start, position - piece.start + length);
  };
}
