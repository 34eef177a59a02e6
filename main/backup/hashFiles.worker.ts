// Hashes some of the files to pack.
import { createHash } from 'node:crypto';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { serialize } from 'node:v8';
import { parentPort, workerData } from 'node:worker_threads';
import { crc32 } from 'node:zlib';
import { DATABASE_FILE } from '#main/core/installation/dataDir';
import { type CollectedFile, leaveOutGone } from './collect';
import { countFile, readChunksSync, takeTurns } from './insideThread';
import { share } from './threads';
import type { HashedFile, HashOrder } from './writeZip';

/**
 * Size, SHA-256 and CRC all come from the bytes actually read, so they agree with each other even
 * if the file shrinks after `statSync`. Growth beyond the size seen there is ignored.
 */
function hashFile(file: CollectedFile, place: number): HashedFile {
  const stats = statSync(file.absPath);
  const hash = createHash('sha256');
  let [size, checksum] = [0, 0];
  for (const chunk of readChunksSync(file.absPath, stats.size)) {
    // Each chunk must be used up before the next is read, because the reader fills the same buffer
    // again.
    hash.update(chunk);
    checksum = crc32(chunk, checksum);
    size += chunk.length;
  }
  const isExecutable = (stats.mode & 0o100) !== 0;
  return { ...file, place, size, sha256: hash.digest('hex'), crc32: checksum, modified: stats.mtime, isExecutable };
}

const { dataDir, snapshot, relPaths } = workerData as HashOrder;
const names = Buffer.from(relPaths).toString().split('\0');
const hashed: HashedFile[] = [];
// Threads finish in any order, so each result carries its `place` in the shared list.
for (const place of takeTurns(names.length)) {
  countFile();
  const relPath = names[place] ?? '';
  // The database is read from its snapshot but keeps its own relative path.
  const file = { relPath, absPath: relPath === DATABASE_FILE ? snapshot : join(dataDir, relPath) };
  try {
    hashed.push(hashFile(file, place));
  } catch (error) {
    // Throws again unless the file has gone; then it is logged and missing from the results.
    leaveOutGone(file)(error as Error);
  }
}
parentPort?.postMessage(share(serialize(hashed)));
