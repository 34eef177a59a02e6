// Where the paths that a model or a script names lead to. Reads may go anywhere, writes stay in the workspace.
import { isAbsolute, join, normalize, relative, resolve, sep } from 'node:path';

const ignoresCase = process.platform === 'win32' || process.platform === 'darwin';

/** A relative path lies in the workspace, an absolute one is taken as it is. Without a workspace: our own folder. */
export function resolveInWorkspace(path: string | undefined, root?: string): string {
  if (!root) return resolve(path || '.');
  if (!path || path === '.' || path === './' || path === '.\\') return root;
  return isAbsolute(path) ? normalize(path) : join(root, path);
}

export function validateReadPath(path: string | undefined, root?: string): string {
  return resolveInWorkspace(path, root);
}

export function validateWritePath(path: string | undefined, root?: string): string {
  const target = resolveInWorkspace(path, root);
  if (root && !isInside(target, root)) throw new Error(`Write denied: path "${target}" is outside workspace "${root}"`);
  return target;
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
