// What a `delete` was to remove and has not: a model that appends to such a file takes it for empty.
import { realpath } from 'node:fs/promises';
import { sep } from 'node:path';
import { validateWritePath } from '../workspace/workspacePaths';

export type LeftFiles = ReturnType<typeof createLeftFiles>;

export function createLeftFiles(workspace: string) {
  /** The newest entry counts that names a file or a folder around it. */
  const known: { path: string; isLeft: boolean }[] = [];

  /** However a path is spelled. Nothing where no file is there. */
  async function find(path: unknown): Promise<string | undefined> {
    try {
      return await realpath(validateWritePath(path as string, workspace));
    } catch {
      return undefined;
    }
  }

  async function note(path: unknown, isLeft: boolean) {
    const found = await find(path);
    if (found) known.push({ path: found, isLeft });
  }

  return {
    add: (path: unknown) => note(path, true),
    /** It holds a new text now. */
    remove: (path: unknown) => note(path, false),
    async has(path: unknown) {
      const found = await find(path);
      return known.findLast((each) => `${found}${sep}`.startsWith(`${each.path}${sep}`))?.isLeft ?? false;
    },
  };
}
