// How pages name stored files. A `local-file:` address stands in messages and records; the page loads the same file
// from our own server, where canvases and `fetch` may read it too.

/** A stored path is absolute when it begins with a drive, a network share or "/"; any other lies in the data directory. */
export function isAbsolutePath(path: string): boolean {
  return /^([a-z]:|\/|\\\\)/i.test(path);
}

interface LocalFile {
  /** Path relative to the data directory; it wins over `p`. */
  rel?: string;
  /** Absolute path. */
  p?: string;
  /** The small preview instead of the file. */
  thumb?: boolean;
  /** A number that changes when the file should be fetched again. */
  v?: number | string;
}

export function localFileUrl({ rel, p, thumb, v }: LocalFile): string {
  const path = rel ? `rel=${encodeURIComponent(rel)}` : `p=${encodeURIComponent(p ?? '')}`;
  return `local-file://img?${path}${thumb ? '&thumb=1' : ''}${v === undefined ? '' : `&v=${encodeURIComponent(v)}`}`;
}

/** The server's address of the file that a `local-file:` address names; any other address is answered as it is. */
export function toServerUrl(address: string): string {
  if (!/^local-file:/i.test(address)) return address;
  const query = address.indexOf('?');
  return `/file${query < 0 ? '' : address.slice(query)}`;
}

/** The server's address of a stored file, for a path as records hold it: absolute, or relative to the data directory. */
export function storedFileUrl(path: string, options: Pick<LocalFile, 'thumb' | 'v'> = {}): string {
  return toServerUrl(localFileUrl({ ...(isAbsolutePath(path) ? { p: path } : { rel: path }), ...options }));
}
