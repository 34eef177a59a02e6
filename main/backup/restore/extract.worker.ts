// Extracts some files of an archive.
import { createHash } from 'node:crypto';
import { closeSync, futimesSync, mkdirSync, openSync, readSync } from 'node:fs';
import { dirname } from 'node:path';
import { deserialize } from 'node:v8';
import { workerData } from 'node:worker_threads';
import { CHUNK_SIZE } from '../chunks';
import { countFile, steadyWriter, takeTurns } from '../insideThread';
import type { ExtractOrder, FileToExtract } from './readZip';
import { contentOf } from './zipEntries';

const { archive, lists } = workerData as ExtractOrder;
const input = openSync(archive, 'r');
const piece = Buffer.allocUnsafeSlow(CHUNK_SIZE);

/**
 * Each call overwrites the bytes returned by the one before, and `length` may not exceed
 * CHUNK_SIZE. A short read means that the archive ends too early.
 */
function bytesAt(position: number, length: number): Buffer {
  if (readSync(input, piece, 0, length, position) < length) throw new Error('备份文件不完整');
  return piece.subarray(0, length);
}

async function extract({ entry, target, sha256 }: FileToExtract): Promise<void> {
  const file = openSync(target, 'w', entry.isExecutable ? 0o777 : 0o666);
  const write = steadyWriter(file);
  const hash = createHash('sha256');
  let length = 0;
  for await (const chunk of contentOf(entry, bytesAt)) {
    hash.update(chunk);
    // `length` is still the sum of the earlier chunks here, which is the offset where this one
    // belongs.
    write(chunk, length);
    length += chunk.length;
  }
  // Comes after the last write, which would otherwise set the modification time to now.
  futimesSync(file, new Date(), entry.modified);
  closeSync(file);
  const found = hash.digest('hex');
  // The hash is known only once everything is written, so on a mismatch the file already lies at
  // `target`.
  if (found !== sha256) throw new Error(`校验失败: ${entry.name}\n期望 ${sha256}\n实际 ${found}`);
}

/**
 * Saves repeated calls within this thread; `recursive` tolerates folders that another thread has
 * made.
 */
const folders = new Set<string>();
for (const index of takeTurns(lists.length)) {
  // One turn takes a whole list of files, deserialized only then.
  for (const each of deserialize(lists[index] as Uint8Array) as FileToExtract[]) {
    countFile();
    const folder = dirname(each.target);
    if (!folders.has(folder)) mkdirSync(folder, { recursive: true });
    folders.add(folder);
    await extract(each);
  }
}
