// Has the files of an archive hashed and then packed, in threads of their own. The long list of what was found goes from
// thread to thread as it is: nobody waits while it is read.
import type { BackupManifest } from '#common/installation/backup';
import type { CollectedFile } from './collect';
import type { OnProgress } from './task';
import { inThreads, share } from './threads';

interface Source {
  dataDir: string;
  /** What is packed in the place of the live database */
  snapshot: string;
}

export interface FilesToPack extends Source {
  /** Relative to the data directory */
  relPaths: string[];
}

export interface HashOrder extends Source {
  /** As one text, with a zero between them */
  relPaths: Uint8Array;
}

/** A file as the hashing found it. */
export interface HashedFile extends CollectedFile {
  /** Among the files to pack */
  place: number;
  size: number;
  sha256: string;
  crc32: number;
  modified: Date;
  isExecutable: boolean;
}

/** What a manifest says beside the files */
export type ManifestHead = Omit<BackupManifest, 'files' | 'totalSize'>;

export interface ZipOrder {
  path: string;
  head: ManifestHead;
  /** What `hashFiles` has answered */
  hashed: Uint8Array[];
}

export function hashFiles(files: FilesToPack, signal: AbortSignal, onProgress: OnProgress): Promise<Uint8Array[]> {
  const { relPaths, ...source } = files;
  const total = relPaths.length;
  return inThreads('hashFiles', {
    data: { ...source, relPaths: share(Buffer.from(relPaths.join('\0'))) } satisfies HashOrder,
    threads: total,
    signal,
    onFile: (index) => onProgress({ phase: 'pack', current: index, total, fileName: relPaths[index] ?? '' }),
  });
}

/** Done when the archive is whole and on the disk. */
export async function writeZip(
  order: ZipOrder,
  { relPaths }: FilesToPack,
  signal: AbortSignal,
  onProgress: OnProgress,
): Promise<void> {
  const total = relPaths.length;
  await inThreads('writeZip', {
    data: order,
    threads: 1,
    signal,
    onFile: (index) => onProgress({ phase: 'pack', current: index + 1, total, fileName: relPaths[index] ?? '' }),
  });
}
