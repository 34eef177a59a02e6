// Has an archive written in a thread of its own. The library leaves much garbage for each entry, and only a thread can
// be given a heap so small that it is collected soon.
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { BackupManifest } from '#common/installation/backup';
import { workerFile } from '#main/core/installation/application';
import type { CollectedFile } from './collect';
import type { OnProgress } from './task';

const HEAP_MB = 256;
/** Several times what the library and we keep of a file until the archive is closed */
const HEAP_MB_PER_FILE = 0.02;

/** A file as the hashing found it. */
export interface HashedFile extends CollectedFile {
  size: number;
  sha256: string;
  crc32: number;
  modified: Date;
  isExecutable: boolean;
}

export interface ZipOrder {
  path: string;
  manifest: BackupManifest;
  files: HashedFile[];
}

/** Done when the archive is whole and on the disk. After a failure the thread holds no file open. */
export async function writeZip(order: ZipOrder, signal: AbortSignal, onProgress: OnProgress): Promise<void> {
  const { files } = order;
  signal.throwIfAborted();
  const thread = new Worker(workerFile('writeZip'), {
    workerData: order,
    resourceLimits: { maxOldGenerationSizeMb: HEAP_MB + files.length * HEAP_MB_PER_FILE },
  });
  thread.on('message', (index: number) => {
    onProgress({ phase: 'pack', current: index + 1, total: files.length, fileName: files[index]?.relPath ?? '' });
  });
  const giveUp = () => thread.postMessage('give up');
  signal.addEventListener('abort', giveUp);
  try {
    await once(thread, 'exit').finally(() => signal.throwIfAborted()); // a cancel counts, however the thread has ended
  } finally {
    signal.removeEventListener('abort', giveUp);
  }
}
