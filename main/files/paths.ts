import { join, normalize } from 'node:path';
import { isAbsolutePath } from '#common/localFile';
import { getDataDir } from '#main/core/installation/dataDir';

/**
 * Where a stored path lies on this machine: records name files relative to the data directory, or absolutely. Every
 * spelling of a path gives the same text, by which the gallery and the thumbnails know a file.
 */
export function getAbsolutePath(relPath: string): string {
  return isAbsolutePath(relPath) ? normalize(relPath) : join(getDataDir(), relPath);
}

/** The file that the query of a `local-file:` address names; empty where it names none. */
export function pathOfFileQuery(query: URLSearchParams): string {
  const rel = query.get('rel');
  return rel ? join(getDataDir(), rel) : (query.get('p') ?? '');
}

export function pathOfLocalFile(address: string): string {
  return pathOfFileQuery(new URLSearchParams(address.slice(address.indexOf('?') + 1)));
}
