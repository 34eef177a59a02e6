// Writes an archive. The library frames the entries; deflating is left to zlib, which takes half the time.
import { open } from 'node:fs/promises';
import { extname } from 'node:path';
import { crc32, createDeflateRaw, deflateRawSync } from 'node:zlib';
import type { BackupManifest } from '#common/backup';
import { type Bytes, CHUNK_SIZE, chunkWriter, FILES_AT_ONCE, readChunks, SMALL_FILE, through } from './chunks';
import type { CollectedFile } from './collect';
import { DATA_PREFIX, MANIFEST_NAME } from './format';
import type { OnProgress } from './task';

/** Endings of files that are compressed already */
export const STORED_TYPES = [
  ...['.jpg', '.jpeg', '.png', '.gif', '.webp', '.avif', '.heic'],
  ...['.mp4', '.m4a', '.m4v', '.mov', '.webm', '.mkv', '.mp3', '.ogg', '.flac'],
  ...['.zip', '.gz', '.tgz', '.xz', '.bz2', '.7z', '.rar', '.docx', '.xlsx', '.pptx', '.woff2'],
];
const isStored = (name: string) => STORED_TYPES.includes(extname(name).toLowerCase());
const [STORE, DEFLATE] = [0, 8];

/** A file as the hashing found it. */
export interface HashedFile extends CollectedFile {
  size: number;
  sha256: string;
  crc32: number;
  modified: Date;
  isExecutable: boolean;
}

/** What stands in the archive for a file: a small one whole, a large one as it is read */
type Content = Uint8Array | AsyncIterable<Buffer>;
type EntryFacts = Pick<HashedFile, 'size' | 'crc32' | 'modified' | 'isExecutable'>;

interface Source {
  file: HashedFile;
  bytes: AsyncIterable<Buffer>;
}

interface ZipContents {
  manifest: BackupManifest;
  files: HashedFile[];
  signal: AbortSignal;
  onProgress: OnProgress;
}

/** Done when the archive is whole and on the disk. */
export async function writeZip(path: string, { manifest, files, signal, onProgress }: ZipContents): Promise<void> {
  const { Uint8ArrayReader, ZipWriter } = await import('@zip.js/zip.js/lib/zip-core.js');
  const sources = files.map((file) => ({ file, bytes: readAsHashed(file, signal) }));
  const output = await open(path, 'w');
  try {
    const { write, end } = chunkWriter(output);
    const zip = new ZipWriter(new WritableStream({ write }), { useWebWorkers: false });

    function add(name: string, content: Content, facts: EntryFacts) {
      return zip.add(
        name,
        content instanceof Uint8Array ? new Uint8ArrayReader(content) : ReadableStream.from(content),
        {
          passThrough: true,
          compressionMethod: isStored(name) ? STORE : DEFLATE,
          uncompressedSize: facts.size,
          crc32: facts.crc32,
          lastModDate: facts.modified,
          executable: facts.isExecutable,
        },
      );
    }

    const text = Buffer.from(JSON.stringify(manifest, null, 2));
    const modified = new Date(manifest.createdAt);
    await add(MANIFEST_NAME, deflating([text]), {
      size: text.length,
      crc32: crc32(text),
      modified,
      isExecutable: false,
    });
    const contentAt = readingAhead(sources);
    for (const [index, file] of files.entries()) {
      signal.throwIfAborted();
      onProgress({ phase: 'pack', current: index + 1, total: files.length, fileName: file.relPath });
      await add(DATA_PREFIX + file.relPath, await contentAt(index), file);
    }
    await zip.close();
    await end();
    await output.datasync();
  } catch (error) {
    for (const { bytes } of sources) await bytes.return(undefined); // a snapshot still held open keeps its room
    throw error;
  } finally {
    await output.close();
  }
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

async function* deflating(bytes: Bytes): AsyncGenerator<Buffer> {
  yield* through(bytes, createDeflateRaw({ level: 1, chunkSize: CHUNK_SIZE }));
}

async function contentOf({ file, bytes }: Source): Promise<Content> {
  if (file.size > SMALL_FILE) return isStored(file.relPath) ? bytes : deflating(bytes);
  const chunks: Buffer[] = [];
  for await (const chunk of bytes) chunks.push(chunk);
  const whole = Buffer.concat(chunks);
  return new Uint8Array(isStored(file.relPath) ? whole : deflateRawSync(whole, { level: 1 }));
}

/** The files' contents, to be asked for in their order. The small ones that come next are read meanwhile. */
function readingAhead(sources: Source[]): (index: number) => Promise<Content> {
  const coming: Promise<Content>[] = [];
  return (index) => {
    for (const source of sources.slice(index + coming.length, index + FILES_AT_ONCE)) {
      const content = contentOf(source);
      content.catch(() => {}); // its failure counts when its turn comes
      coming.push(content);
    }
    return coming.shift() as Promise<Content>;
  };
}
