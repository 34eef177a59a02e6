// Writes an archive. The library frames the entries; deflating is left to zlib, which takes half the time.
import { open } from 'node:fs/promises';
import { extname } from 'node:path';
import { crc32, createDeflateRaw, deflateRawSync } from 'node:zlib';
import type { BackupManifest } from '#common/backup';
import { type Bytes, CHUNK_SIZE, chunkWriter, readChunks, SMALL_FILE, through } from './chunks';
import type { CollectedFile } from './collect';
import { DATA_PREFIX, MANIFEST_NAME } from './format';
import type { OnProgress } from './task';

/** Endings of files that are compressed already */
export const STORED_TYPES = [
  ...['.jpg', '.jpeg', '.png', '.gif', '.webp', '.avif', '.heic'],
  ...['.mp4', '.m4a', '.m4v', '.mov', '.webm', '.mkv', '.mp3', '.ogg', '.flac'],
  ...['.zip', '.gz', '.tgz', '.xz', '.bz2', '.7z', '.rar', '.docx', '.xlsx', '.pptx', '.woff2'],
];
const [STORE, DEFLATE] = [0, 8];

/** A file as the hashing found it. */
export interface HashedFile extends CollectedFile {
  size: number;
  sha256: string;
  crc32: number;
  modified: Date;
  isExecutable: boolean;
}

type EntryFacts = Pick<HashedFile, 'size' | 'crc32' | 'modified' | 'isExecutable'>;

interface ZipContents {
  manifest: BackupManifest;
  files: HashedFile[];
  signal: AbortSignal;
  onProgress: OnProgress;
}

/** Done when the archive is whole and on the disk. */
export async function writeZip(path: string, { manifest, files, signal, onProgress }: ZipContents): Promise<void> {
  const { ZipWriter } = await import('@zip.js/zip.js/lib/zip-core-writer.js');
  const output = await open(path, 'w');
  try {
    const { write, end } = chunkWriter(output);
    const zip = new ZipWriter(new WritableStream({ write }), { useWebWorkers: false });

    function add(name: string, bytes: Bytes, facts: EntryFacts) {
      const isStored = STORED_TYPES.includes(extname(name).toLowerCase());
      return zip.add(name, ReadableStream.from(isStored ? bytes : deflate(bytes, facts.size)), {
        passThrough: true,
        compressionMethod: isStored ? STORE : DEFLATE,
        uncompressedSize: facts.size,
        crc32: facts.crc32,
        lastModDate: facts.modified,
        executable: facts.isExecutable,
      });
    }

    const text = Buffer.from(JSON.stringify(manifest, null, 2));
    const modified = new Date(manifest.createdAt);
    await add(MANIFEST_NAME, [text], { size: text.length, crc32: crc32(text), modified, isExecutable: false });
    for (const [index, file] of files.entries()) {
      signal.throwIfAborted();
      onProgress({ phase: 'pack', current: index + 1, total: files.length, fileName: file.relPath });
      await add(DATA_PREFIX + file.relPath, readAsHashed(file, signal), file);
    }
    await zip.close();
    await end();
    await output.datasync();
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

async function* deflate(bytes: Bytes, size: number): AsyncGenerator<Buffer> {
  if (size > SMALL_FILE) {
    yield* through(bytes, createDeflateRaw({ level: 1, chunkSize: CHUNK_SIZE }));
    return;
  }
  const chunks: Buffer[] = [];
  for await (const chunk of bytes) chunks.push(chunk);
  yield deflateRawSync(Buffer.concat(chunks), { level: 1 });
}
