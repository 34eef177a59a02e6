// Writes an archive, and tells the place of each file that it begins. Any message makes it give up.
// The library frames the entries; deflating is left to zlib, which takes half the time.
import { createHash } from 'node:crypto';
import { open, readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { promisify } from 'node:util';
import { parentPort, workerData } from 'node:worker_threads';
import { constants, crc32, deflateRaw, deflateRawSync } from 'node:zlib';
import { Uint8ArrayReader, ZipWriter } from '@zip.js/zip.js/lib/zip-core.js';
import type { BackupManifest } from '#common/installation/backup';
import { type Bytes, CHUNK_SIZE, chunkWriter, FILES_AT_ONCE, readChunks, SMALL_FILE } from './chunks';
import { leaveOutGone } from './collect';
import { contentsOf, DATA_PREFIX, MANIFEST_NAME, STORED_TYPES } from './format';
import type { HashedFile, ZipOrder } from './writeZip';

const isStored = (name: string) => STORED_TYPES.includes(extname(name).toLowerCase());
const [STORE, DEFLATE] = [0, 8];
/** The process has four threads for files and zlib; pictures must still load through one. */
const DEFLATED_AT_ONCE = 3;

/** What stands in the archive for a file: a small one whole, a large one as it is read */
type Content = Uint8Array | AsyncGenerator<Buffer>;
type EntryFacts = Pick<HashedFile, 'size' | 'crc32' | 'modified' | 'isExecutable'>;

async function writeArchive({ path, manifest, files }: ZipOrder, signal: AbortSignal): Promise<void> {
  let current: Content | undefined;
  const output = await open(path, 'w');
  try {
    const { write, end } = chunkWriter(output);
    const zip = new ZipWriter(new WritableStream({ write }), { useWebWorkers: false });
    const packed: HashedFile[] = [];

    await addManifest(zip, manifest);
    let index = 0;
    const preparing = (file: HashedFile) => prepare(file, signal).catch(leaveOutGone(file));
    for await (const prepared of workingAhead(files, FILES_AT_ONCE, preparing)) {
      current = prepared?.content;
      signal.throwIfAborted();
      parentPort?.postMessage(index++);
      if (!prepared) continue;
      const { file, content } = prepared;
      // After a failure the library goes on as if the entry had never begun.
      const adding = addEntry(zip, DATA_PREFIX + file.relPath, content, file).then(() => packed.push(file));
      await adding.catch(leaveOutGone(file));
    }
    if (files.some((file, place) => file !== packed[place])) {
      zip.remove(MANIFEST_NAME);
      await addManifest(zip, { ...manifest, ...contentsOf(packed) });
    }
    await zip.close();
    await end();
    await output.datasync();
  } catch (error) {
    if (!(current instanceof Uint8Array)) await current?.return(undefined); // a snapshot still held open keeps its room
    throw error;
  } finally {
    await output.close();
  }
}

function addEntry(zip: ZipWriter<unknown>, name: string, content: Content, facts: EntryFacts) {
  return zip.add(name, content instanceof Uint8Array ? new Uint8ArrayReader(content) : ReadableStream.from(content), {
    passThrough: true,
    compressionMethod: isStored(name) ? STORE : DEFLATE,
    uncompressedSize: facts.size,
    crc32: facts.crc32,
    lastModDate: facts.modified,
    executable: facts.isExecutable,
  });
}

function addManifest(zip: ZipWriter<unknown>, manifest: BackupManifest) {
  const text = Buffer.from(JSON.stringify(manifest, null, 2));
  const modified = new Date(manifest.createdAt);
  const facts = { size: text.length, crc32: crc32(text), modified, isExecutable: false };
  return addEntry(zip, MANIFEST_NAME, deflating([text]), facts);
}

/** Exactly the bytes that were hashed: a log that only grew does no harm, any other change could never be restored. */
async function* readAsHashed(file: HashedFile, signal: AbortSignal): AsyncGenerator<Buffer> {
  let [length, checksum] = [0, 0];
  for await (const chunk of readChunks(file.absPath, file.size)) {
    signal.throwIfAborted();
    length += chunk.length;
    checksum = crc32(chunk, checksum);
    yield chunk;
  }
  if (length !== file.size || checksum !== file.crc32) throw new Error(`文件在备份期间被修改，请重试：${file.relPath}`);
}

const deflatePiece = promisify(deflateRaw);

/** Pieces are deflated side by side. Each is flushed instead of finished, so that together they are one stream. */
async function* deflating(bytes: Bytes): AsyncGenerator<Buffer> {
  const options = { level: 1, chunkSize: CHUNK_SIZE, finishFlush: constants.Z_SYNC_FLUSH };
  yield* workingAhead(bytes, DEFLATED_AT_ONCE, (piece) => deflatePiece(piece, options));
  yield deflateRawSync(''); // the closing block
}

/** A large file is not opened before its content is asked for. */
async function prepare(file: HashedFile, signal: AbortSignal): Promise<{ file: HashedFile; content: Content }> {
  if (file.size > SMALL_FILE) {
    const bytes = readAsHashed(file, signal);
    return { file, content: isStored(file.relPath) ? bytes : deflating(bytes) };
  }
  signal.throwIfAborted();
  const whole = await readFile(file.absPath);
  const content = new Uint8Array(isStored(file.relPath) ? whole : deflateRawSync(whole, { level: 1 }));
  return { file: await asItIsNow(file, whole), content };
}

/** A small file, such as an agent's notes, may be written anew at any time, and is packed as it is when its turn comes. */
async function asItIsNow(file: HashedFile, content: Buffer): Promise<HashedFile> {
  const checksum = crc32(content);
  if (content.length === file.size && checksum === file.crc32) return file;
  const { mtime } = await stat(file.absPath);
  return {
    ...file,
    size: content.length,
    crc32: checksum,
    sha256: createHash('sha256').update(content).digest('hex'),
    modified: mtime,
  };
}

/** The results in the order of the items, with the work on the next few begun already. */
async function* workingAhead<Item, Result>(
  items: Iterable<Item> | AsyncIterable<Item>,
  atOnce: number,
  work: (item: Item) => Promise<Result>,
): AsyncGenerator<Result> {
  const coming: Promise<Result>[] = [];
  for await (const item of items) {
    const result = work(item);
    result.catch(() => {}); // its failure counts when its turn comes
    if (coming.push(result) === atOnce) yield coming.shift() as Promise<Result>;
  }
  yield* coming;
}

const givingUp = new AbortController();
parentPort?.once('message', () => givingUp.abort()).unref();
await writeArchive(workerData, givingUp.signal);
