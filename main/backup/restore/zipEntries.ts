// The entries of a ZIP file. The library understands its headers; the bytes are read here, in large pieces, because its
// own reads of a few kilobytes each take several times as long.
import { type FileHandle, open } from 'node:fs/promises';
import { createInflateRaw, inflateRawSync } from 'node:zlib';
import type { Entry } from 'yauzl';
import { CHUNK_SIZE, SMALL_FILE, through } from '../chunks';

export interface ZipEntry {
  name: string;
  modified: Date;
  isExecutable: boolean;
  /** `read` fails when there is more. */
  size: number;
  read(): AsyncIterable<Buffer>;
}

type BytesAt = (position: number, length: number) => Promise<Buffer>;

/** The archive closes when the loop over its entries ends, in whatever way. */
export async function* entriesOf(path: string): AsyncGenerator<ZipEntry> {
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

    async function* read(entry: Entry, name: string) {
      if (!entry.canDecodeFileData()) throw new Error(`无法读取 ${name}`);
      const { fileDataStart } = await zip.readLocalFileHeaderPromise(entry, { minimal: true });
      let length = 0;
      for await (const chunk of contentOf(entry, fileDataStart, bytesAt)) {
        length += chunk.length;
        if (length > entry.uncompressedSize) throw new Error(`无法读取 ${name}`); // it would go on to fill the disk
        yield chunk;
      }
    }

    for await (const entry of zip.eachEntry()) {
      const name = getFileNameLowLevel(entry.generalPurposeBitFlag, entry.fileNameRaw, entry.extraFields, true);
      const isExecutable = ((entry.externalFileAttributes >>> 16) & 0o100) !== 0;
      const size = entry.uncompressedSize;
      yield { name, modified: entry.getLastModDate(), isExecutable, size, read: () => read(entry, name) };
    }
  } finally {
    await file.close();
  }
}

async function* contentOf(entry: Entry, start: number, bytesAt: BytesAt): AsyncGenerator<Buffer> {
  const { compressedSize, uncompressedSize } = entry;
  async function* raw() {
    for (let done = 0; done < compressedSize; done += CHUNK_SIZE) {
      yield await bytesAt(start + done, Math.min(CHUNK_SIZE, compressedSize - done));
    }
  }
  if (!entry.isCompressed()) yield* raw();
  else if (Math.max(compressedSize, uncompressedSize) > SMALL_FILE) {
    yield* through(raw(), createInflateRaw({ chunkSize: CHUNK_SIZE }));
  } else yield inflateRawSync(await bytesAt(start, compressedSize), { maxOutputLength: SMALL_FILE });
}

/** Keeps the two pieces used last: reading goes to and fro between the directory at the end and the entries. */
function readingAhead(file: FileHandle): BytesAt {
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
