// What stands between a model and the user's files: a preview to consent to, and a copy of what gets replaced.
import { constants } from 'node:fs';
import { copyFile, readFile, stat } from 'node:fs/promises';
import { decodeText, isBinary } from '#common/textEncoding';
import type { FileWritePreview } from '#common/tools';
import { flushFile, replaceFileBy } from '#main/core/files';
import { type FileOpsArgs, textToWrite } from './fileOps';
import { isNetworkPath, resolveInWorkspace, validateWritePath } from './workspacePaths';

const PREVIEW_MAX_BYTES = 200_000;

/** Nothing for an action that writes no text. */
export async function previewFileWrite(args: FileOpsArgs, root: string): Promise<FileWritePreview | undefined> {
  const { action } = args;
  if (action !== 'write' && action !== 'append' && action !== 'write_json') return undefined;
  const newContent = textToWrite(args);
  const preview: FileWritePreview = {
    type: 'file_write',
    action,
    path: '',
    exists: false,
    isBinary: false,
    tooLarge: false,
    newContent,
  };
  try {
    preview.path = resolveInWorkspace(args.path, root);
    if (!isNetworkPath(args.path, root)) await addCurrentContent(preview);
  } catch {
    // A target that cannot be looked at is shown as far as it is known.
  }
  if (action === 'append' && preview.currentContent !== undefined)
    preview.newContent = preview.currentContent + newContent;
  return preview;
}

async function addCurrentContent(preview: FileWritePreview) {
  const found = await stat(preview.path);
  preview.exists = !found.isDirectory();
  preview.tooLarge = preview.exists && found.size > PREVIEW_MAX_BYTES;
  if (!found.isFile() || preview.tooLarge) return;
  const bytes = await readFile(preview.path);
  preview.isBinary = isBinary(bytes);
  if (!preview.isBinary) preview.currentContent = decodeText(bytes);
}

/** Keeps a copy beside a file that is about to be replaced. Never stands in the way of the write. */
export async function backupBeforeWrite(args: FileOpsArgs, root?: string): Promise<void> {
  if (args.action !== 'write' && args.action !== 'write_json') return;
  try {
    const path = validateWritePath(args.path, root);
    const found = await stat(path);
    if (found.isFile() && found.size > 0) await replaceFileBy(`${path}.bak`, (beside) => copyFile(path, beside));
  } catch {
    // There is nothing to keep, or nowhere to keep it.
  }
}

/** For a file that is about to be replaced although nobody was asked: no earlier copy gives way to this one. */
export async function keepReplacedFile(path: string): Promise<void> {
  const found = await stat(path).catch(() => undefined);
  if (!found?.size) return;
  for (let number = 1; ; number++) {
    const kept = `${path}.bak${number > 1 ? number : ''}`;
    try {
      await copyFile(path, kept, constants.COPYFILE_EXCL);
      return await flushFile(kept);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}
