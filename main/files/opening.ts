// Opens and reveals the user's files with the programs of the system.

import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { messageOf } from '#common/errors';
import type { RevealResult } from '#common/files';
import { getDesktop } from '#main/core/desktop';
import { getAbsolutePath } from './paths';

/** Answers the system's error text, "" on success. */
export async function openLocalPath(path: string): Promise<string> {
  const problem = await problemOfOpening(path);
  if (problem) console.error(`[shell:openPath] ${problem}`);
  return problem;
}

async function problemOfOpening(path: string): Promise<string> {
  if (!path) return 'empty path';
  if (!existsSync(path)) return `path not found: ${path}`;
  return getDesktop()
    .openPath(path)
    .catch((error: Error) => error.message);
}

/** Shows a stored file in the file manager, or opens its folder when the file is gone. */
export async function revealInFolder(storedPath: string): Promise<RevealResult> {
  if (!storedPath) return { success: false, error: 'empty path' };
  const path = getAbsolutePath(storedPath);
  console.log('[shell:showItemInFolder] resolved:', path);
  try {
    if (existsSync(path)) {
      await getDesktop().showItemInFolder(path);
      return { success: true, path };
    }
    console.warn('[shell:showItemInFolder] target missing, fallback to parent dir');
    const parent = dirname(path);
    if (!existsSync(parent)) return { success: false, path, error: 'target and parent both missing' };
    const problem = await getDesktop().openPath(parent);
    if (problem) return { success: false, path, error: `target not found; opening folder failed: ${problem}` };
    return { success: true, path: parent, fallback: 'parent' };
  } catch (error) {
    return { success: false, path, error: messageOf(error) };
  }
}
