// What stands between a model and the user's files: a preview to consent to, and a copy of what gets replaced.
import { copyFile, readFile, stat } from 'node:fs/promises';
import { decodeText } from '#common/textEncoding';
import type { FileWritePreview } from '#common/tools';
import { replaceFileBy } from '#main/core/files';
import { type FileOpsArgs, textToWrite } from './fileOps';
import { isDocument } from './textFiles';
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
  preview.isBinary = await isDocument(preview.path);
  const found = await stat(preview.path);
  preview.exists = !found.isDirectory();
  preview.tooLarge = preview.exists && found.size > PREVIEW_MAX_BYTES;
  if (!found.isFile() || preview.tooLarge || preview.isBinary) return;
  preview.currentContent = decodeText(await readFile(preview.path));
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
