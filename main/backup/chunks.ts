// Files of any size pass through in pieces: large enough to be fast, small enough to hold up nobody.
import { open } from 'node:fs/promises';
import { pipeline, Readable, type Transform } from 'node:stream';

export const CHUNK_SIZE = 1 << 18;
/** Up to here a file is read and deflated in one piece. */
export const SMALL_FILE = 1 << 16;

export type Bytes = Iterable<Buffer> | AsyncIterable<Buffer>;

/** Sends bytes through a stream of zlib; a failure on either side reaches whoever reads the outcome. */
export function through(bytes: Bytes, zlibStream: Transform): AsyncIterable<Buffer> {
  async function* copies() {
    for await (const piece of bytes) yield Buffer.from(piece); // the next may take its place
  }
  return pipeline(Readable.from(copies(), { highWaterMark: 2 }), zlibStream, () => {});
}

/** At most `length` bytes of a file; fewer when it ends before. */
export async function* readChunks(path: string, length: number, start = 0): AsyncGenerator<Buffer> {
  const file = await open(path);
  try {
    for (let done = 0; done < length; ) {
      const buffer = Buffer.allocUnsafe(Math.min(CHUNK_SIZE, length - done));
      const { bytesRead } = await file.read(buffer, 0, buffer.length, start + done);
      if (!bytesRead) return;
      done += bytesRead;
      yield buffer.subarray(0, bytesRead);
    }
  } finally {
    await file.close();
  }
}
