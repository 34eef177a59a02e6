// Where the paths that a model or a script names lead to. Reads may go anywhere, writes stay in the workspace.
import { existsSync, lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, normalize, relative, resolve, sep } from 'node:path';

const ignoresCase = process.platform === 'win32' || process.platform === 'darwin';

/** A relative path lies in the workspace, an absolute one is taken as it is. Without a workspace: our own folder. */
export function resolveInWorkspace(path: string | undefined, root?: string): string {
  if (!root) return resolve(path || '.');
  if (!path || path === '.' || path === './' || path === '.\\') return root;
  return isAbsolute(path) ? normalize(path) : join(root, path);
}

/**
 * Whether a path may lead to another computer. On Windows it does with two leading slashes, and merely looking there
 * signs the user in: so it counts as it is written, and every tool asks or refuses before anything resolves it.
 */
export function isNetworkPath(path: unknown, ownFolder: string): boolean {
  return typeof path === 'string' && /^[\\/]{2}/.test(path) && !isInside(path, ownFolder);
}

export function validateReadPath(path: string | undefined, root?: string): string {
  return resolveInWorkspace(path, root);
}

export const namesFolder = (path: string) => path.endsWith('/') || path.endsWith(sep);

/** Where a copied or moved file goes: into a folder it takes its name along. */
export function placeIn(target: string, source: string): string {
  return namesFolder(target) ? target + basename(source) : target;
}

/** For what writes through a link, to the place where it leads. */
export function validateWritePath(path: string | undefined, root?: string): string {
  const target = resolveInWorkspace(path, root);
  if (!root) return target;
  if (isNetworkPath(path, root)) throw writeDenied(target, root);
  refuseOutside(target, realPathOf(target), root);
  return target;
}

/** For what deletes or renames: that concerns a link itself, wherever it leads. */
export function validateEntryPath(path: string | undefined, root?: string): string {
  const target = resolveInWorkspace(path, root);
  if (!root || target === root) return target;
  if (isNetworkPath(path, root)) throw writeDenied(target, root);
  const entry = resolve(target); // a slash behind a link would follow it
  refuseOutside(target, join(realPathOf(dirname(entry)), basename(entry)), root);
  return entry;
}

/** A folder that is written as one on both sides gets the new name, unless something has it. */
export function validateRename(from: string | undefined, to: string, root?: string): { source: string; path: string } {
  const source = validateEntryPath(from, root);
  const isFolder = from && namesFolder(from) && lstatSync(source).isDirectory();
  const isNewName = isFolder && !existsSync(validateEntryPath(to, root));
  return { source, path: validateEntryPath(isNewName ? to : placeIn(to, source), root) };
}

function refuseOutside(target: string, realPath: string, root: string): void {
  if (!isInside(realPath, realPathOf(root))) throw writeDenied(target, root);
}

function writeDenied(target: string, root: string): Error {
  return new Error(`Write denied: path "${target}" is outside workspace "${root}"`);
}

/** Where a path leads through all its links, also when nothing is there yet. */
export function realPathOf(path: string): string {
  try {
    return realpathSync.native(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || dirname(path) === path) throw error;
    const folder = realPathOf(dirname(path));
    const entry = join(folder, basename(path));
    if (!lstatSync(entry, { throwIfNoEntry: false })?.isSymbolicLink()) return entry;
    const link = readlinkSync(entry);
    return realPathOf(isAbsolute(link) ? link : folder + sep + link); // not joined: ".." behind a link is the system's to follow
  }
}

function isInside(path: string, root: string): boolean {
  const comparable = (value: string) => (ignoresCase ? resolve(value).toLowerCase() : resolve(value));
  const way = relative(comparable(root), comparable(path));
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** The folder a command runs in: none means our own. */
export function resolveShellCwd(cwd: string | undefined, root?: string): string | undefined {
  return cwd ? resolveInWorkspace(cwd, root) : root;
}
