// What stands between a model and the user's files: a preview to consent to, and a copy of what gets replaced.
import { copyFile, stat } from 'node:fs/promises';
import type { FileWritePreview } from '#common/tools';
import { replaceFileBy } from '#main/core/files';
import { type FileOpsArgs, textToWrite } from './fileOps';
import { fitInto, isDocument, readTextFile } from './textFiles';
import { isNetworkPath, resolveInWorkspace, validateWritePath } from './workspacePaths';

const PREVIEW_MAX_BYTES = 200_000;

/** Nothing for an action that writes no text. */
export async function previewFileWrite(args: FileOpsArgs, root: string): Promise<FileWritePreview | undefined> {
  const { action } = args;
  if (action !== 'write' && action !== 'append' && action !== 'write_json') return undefined;
  const preview: FileWritePreview = {
    type: 'file_write',
    action,
    path: '',
    exists: false,
    isBinary: false,
    tooLarge: false,
    newContent: textToWrite(args),
  };
  try {
    preview.path = resolveInWorkspace(args.path, root);
    if (!isNetworkPath(args.path, root)) await lookAtTarget(preview);
  } catch {
    // A target that cannot be looked at is shown as far as it is known.
  }
  return preview;
}

async function lookAtTarget(preview: FileWritePreview) {
  preview.isBinary = await isDocument(preview.path);
  const found = await stat(preview.path);
  preview.exists = !found.isDirectory();
  preview.tooLarge = preview.exists && found.size > PREVIEW_MAX_BYTES;
  if (!found.isFile() || preview.tooLarge || preview.isBinary) return;
  const there = await readTextFile(preview.path);
  const written = fitInto(there, preview.newContent);
  preview.currentContent = there.text;
  preview.newContent = preview.action === 'append' ? there.text + written : written;
}

/** Keeps a copy beside a file that is about to be replaced. Never stands in the way of the write. */
export async function backupBeforeWrite(args: FileOpsArgs, root?: string): Promise<void> {
  if (args.action !== 'write' && args.action !== 'write_json') return;
  try {
    const path = validateWritePath(args.path, root);
    const found = await stat(path);
    if (!found.isFile() || found.size === 0 || (await isDocument(path))) return;
    await replaceFileBy(`${path}.bak`, (beside) => copyFile(path, beside));
  } catch {
    // There is nothing to keep, or nowhere to keep it.
  }
}
