// What the writer and the reader of an archive agree on.

import { isAbsolute, relative, resolve, sep } from 'node:path';
import type { BackupManifest } from '#common/installation/backup';
import { membersOf } from '#common/loose';
import { inBatches } from '#main/core/batches';

export const MANIFEST_NAME = 'manifest.json';
export const DATA_PREFIX = 'data/';

/** Endings of files that are compressed already */
export const STORED_TYPES = [
  ...['.jpg', '.jpeg', '.png', '.gif', '.webp', '.avif', '.heic'],
  ...['.mp4', '.m4a', '.m4v', '.mov', '.webm', '.mkv', '.mp3', '.ogg', '.flac'],
  ...['.zip', '.gz', '.tgz', '.xz', '.bz2', '.7z', '.rar', '.docx', '.xlsx', '.pptx', '.woff2'],
];

/** Why a relative path must not be written below a folder; nothing when it may. */
export function pathFault(relPath: string, folder: string): 'illegal' | 'outside' | undefined {
  const isRooted = isAbsolute(relPath) || /^([a-z]:[\\/]|\\\\)/i.test(relPath);
  if (!relPath || isRooted || relPath.split(/[\\/]/).includes('..')) return 'illegal';
  const seen = relative(folder, resolve(folder, relPath));
  return !seen || isAbsolute(seen) || seen.split(sep)[0] === '..' ? 'outside' : undefined;
}

export function contentsOf(
  files: { relPath: string; size: number; sha256: string }[],
): Pick<BackupManifest, 'files' | 'totalSize'> {
  return {
    files: files.map(({ relPath, size, sha256 }) => ({ path: DATA_PREFIX + relPath, size, sha256 })),
    totalSize: files.reduce((sum, { size }) => sum + size, 0),
  };
}

// In what others wrote, a value of the wrong type counts as missing.
export const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);
export const sizeOf = (value: unknown) => (typeof value === 'number' ? value : 0);

/** That of a large library is long, so others have their turns meanwhile. */
export async function parseManifest(text: string): Promise<BackupManifest> {
  const { formatVersion, appVersion, type, createdAt, platform, files, totalSize } = membersOf(JSON.parse(text));
  if (formatVersion !== 1 || !Array.isArray(files)) throw new Error('manifest 格式不合法');
  const manifest: BackupManifest = {
    formatVersion,
    appVersion: textOf(appVersion),
    type: textOf(type) ?? '',
    createdAt: textOf(createdAt) ?? '',
    platform: textOf(platform),
    files: [],
    totalSize: sizeOf(totalSize),
  };
  for await (const batch of inBatches(files.map(membersOf))) {
    for (const { path, size, sha256 } of batch) {
      manifest.files.push({ path: textOf(path) ?? '', size: sizeOf(size), sha256: textOf(sha256) ?? '' });
    }
  }
  return manifest;
}
