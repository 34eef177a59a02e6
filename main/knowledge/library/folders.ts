// Looking at the user's folders and files, without blocking and without changing anything.

import type { Stats } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { extensionOf } from '#common/paths';
import { SUPPORTED_EXTENSIONS } from '#common/records/knowledge';
import { codeOf } from '#main/core/http';

export const FILES_AT_ONCE = 64;

export function liesUnder(path: string, folder: string): boolean {
  const prefix = folder.replace(/[\\/]+$/, '');
  return path.startsWith(`${prefix}/`) || path.startsWith(`${prefix}\\`);
}

/** Word and WPS keep one beside each document that is open. */
const LOCK_FILE = /^(?:~\$|\.~)/;

/** The files of a supported type, depth first. Links are not followed, and what cannot be listed holds none. */
export async function scanFolder(folder: string, found: string[] = []): Promise<string[]> {
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await scanFolder(path, found);
    else if (entry.isFile() && isSupported(entry.name) && (await hasUsableName(path))) found.push(path);
  }
  return found;
}

function isSupported(name: string): boolean {
  return SUPPORTED_EXTENSIONS.includes(extensionOf(name)) && !LOCK_FILE.test(name);
}

/** A name that is no UTF-8 is listed with stand-ins for its bytes, and its file would come and go with every sync. */
async function hasUsableName(path: string): Promise<boolean> {
  return !path.includes('\uFFFD') || (await lookAtFile(path)) !== 'gone';
}

/** Nothing for a file or folder that cannot be looked at now */
export async function statsOf(path: string): Promise<Stats | undefined> {
  const found = await lookAtFile(path);
  return typeof found === 'object' ? found : undefined;
}

/** "gone" only when the system says so: a file that is locked, out of reach or another system's may well be there. */
export async function lookAtFile(path: string): Promise<Stats | 'gone' | 'unknown'> {
  if (!isAbsolute(path)) return 'unknown';
  try {
    return await stat(path);
  } catch (error) {
    return ['ENOENT', 'ENOTDIR'].includes(codeOf(error)) ? 'gone' : 'unknown';
  }
}
