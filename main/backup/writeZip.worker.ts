// Writes an archive of files that are hashed already.
import { createHash } from 'node:crypto';
import { closeSync, fdatasyncSync, ftruncateSync, openSync, readFileSync, statSync } from 'node:fs';
import { extname } from 'node:path';
import { promisify } from 'node:util';
import { deserialize } from 'node:v8';
import { workerData } from 'node:worker_threads';
import { constants, crc32, deflateRaw, deflateRawSync } from 'node:zlib';
import { CHUNK_SIZE, SMALL_FILE } from './chunks';
import { leaveOutGone } from './collect';
import { contentsOf, DATA_PREFIX, MANIFEST_NAME, STORED_TYPES } from './format';
import { countFile, readChunksSync, steadyWriter } from './insideThread';
import type { HashedFile, ZipOrder } from './writeZip';
import { createZip } from './zipFile';

/** The process has four threads for files and zlib; pictures must still load through one. */
const DEFLATED_AT_ONCE = 3;

const { path, head, hashed } = workerData as ZipOrder;
const output = openSync(path, 'w');
const zip = createZip(steadyWriter(output));

async function writeArchive(): Promise<void> {
  const files: HashedFile[] = []; // with a gap for each that has gone
  for (const file of hashed.flatMap((list): HashedFile[] => deserialize(list))) files[file.place] = file;
  const packed: HashedFile[] = [];
  for (const file of files) {
    countFile();
    const added = file && (await addFile(file).catch(leaveOutGone(file)));
    if (added) packed.push(added);
  }
  addManifest(packed);
  ftruncateSync(output, zip.end());
  fdatasyncSync(output);
  closeSync(output);
}

/** Written last, since files may go or change until then, and listed first. */
function addManifest(files: HashedFile[]): void {
  const text = Buffer.from(JSON.stringify({ ...head, ...contentsOf(files) }, null, 2));
  const facts = { name: MANIFEST_NAME, size: text.length, crc32: crc32(text), modified: new Date(head.createdAt) };
  zip.add({ ...facts, isDeflated: true, isExecutable: false }, deflateWhole(text), 0);
}

/** Answers the file as it was packed. */
async function addFile(file: HashedFile): Promise<HashedFile> {
  const isDeflated = !STORED_TYPES.includes(extname(file.relPath).toLowerCase());
  const named = { name: DATA_PREFIX + file.relPath, isDeflated };
  if (file.size > SMALL_FILE) {
    const bytes = readAsHashed(file);
    await zip.addLong({ ...file, ...named }, isDeflated ? deflating(bytes) : bytes);
    return file;
  }
  const whole = readFileSync(file.absPath);
  const current = asItIsNow(file, whole);
  zip.add({ ...current, ...named }, isDeflated ? deflateWhole(whole) : whole);
  return current;
}

/** A small file, such as an agent's notes, may be written anew at any time, and is packed as it is when its turn comes. */
function asItIsNow(file: HashedFile, content: Buffer): HashedFile {
  const checksum = crc32(content);
  if (content.length === file.size && checksum === file.crc32) return file;
  const sha256 = createHash('sha256').update(content).digest('hex');
  return { ...file, size: content.length, crc32: checksum, sha256, modified: statSync(file.absPath).mtime };
}

/** Exactly the bytes that were hashed: a log that only grew does no harm, any other change could never be restored. */
function* readAsHashed(file: HashedFile): Generator<Buffer> {
  let [length, checksum] = [0, 0];
  for (const chunk of readChunksSync(file.absPath, file.size)) {
    length += chunk.length;
    checksum = crc32(chunk, checksum);
    yield chunk;
  }
  if (length !== file.size || checksum !== file.crc32) throw new Error(`文件在备份期间被修改，请重试：${file.relPath}`);
}

function deflateWhole(content: Buffer): Buffer {
  return deflateRawSync(content, { level: 1, chunkSize: content.length + 64 }); // room for all that comes out
}

const deflatePiece = promisify(deflateRaw);

/** Pieces are deflated side by side. Each is flushed instead of finished, so that together they are one stream. */
async function* deflating(bytes: Iterable<Buffer>): AsyncGenerator<Buffer> {
  const options = { level: 1, chunkSize: CHUNK_SIZE, finishFlush: constants.Z_SYNC_FLUSH };
  const coming: Promise<Buffer>[] = [];
  for (const piece of bytes) {
    const deflated = deflatePiece(Buffer.from(piece), options); // a copy, since the next piece takes its place
    deflated.catch(() => {}); // its failure counts when its turn comes
    if (coming.push(deflated) === DEFLATED_AT_ONCE) yield coming.shift() as Promise<Buffer>;
  }
  yield* coming;
  yield deflateRawSync(''); // the closing block
}

await writeArchive();
