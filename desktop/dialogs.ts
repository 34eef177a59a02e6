// The system's dialogs for choosing files and folders.
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute } from 'node:path';
import type { OpenDialogOptions, OpenDialogReply, SaveDialogOptions, SaveDialogReply } from '#common/files';
import type { AskingWindow } from '#common/protocol/operations';
import type { Desktop } from './interface';
import { promptForPaths } from './pathPrompt';
import { system } from './systems/index';
import { MissingProgramError } from './systems/programs';
import type { DialogRequest } from './systems/system';

interface DialogOptions {
  /** A file with a list of answers, which are taken from it one by one instead of asking the user. */
  answersFile?: string;
}

export function createDialogs({ answersFile }: DialogOptions): Pick<Desktop, 'showOpenDialog' | 'showSaveDialog'> {
  // Ids of the windows with an open dialog. Calls without a window share the id "", so they too
  // get one dialog at a time.
  const askingWindows = new Set<string>();

  // Runs one dialog from request to reply. `replyOf` turns the chosen paths into the caller's kind
  // of reply, and an empty list becomes a cancelled one.
  async function ask<Reply>(
    window: AskingWindow | undefined,
    request: DialogRequest,
    replyOf: (paths: string[]) => Reply,
  ): Promise<Reply> {
    const id = window?.id ?? '';
    if (askingWindows.has(id)) return replyOf([]);
    // No await lies between the check and this line, so two calls at the same moment cannot both
    // pass.
    askingWindows.add(id);
    try {
      // Comes before the answers file: a tab is asked in its page even when such a file is given.
      if (window?.kind === 'tab') return replyOf(await promptForPaths(window, request));
      if (!answersFile) return replyOf(await choosePaths(window, request));
      const answer = takeAnswer(answersFile);
      // An object from the file is the reply itself and skips `replyOf`; its shape is not checked.
      return Array.isArray(answer) ? replyOf(answer) : (answer as Reply);
    } finally {
      // Runs after a failure too; otherwise the window would get nothing but cancelled replies
      // from then on.
      askingWindows.delete(id);
    }
  }

  return {
    showOpenDialog: (window, options) => ask(window, openRequest(options), openReply),
    showSaveDialog: (window, options) => ask(window, saveRequest(options), saveReply),
  };
}

async function choosePaths(window: AskingWindow | undefined, request: DialogRequest): Promise<string[]> {
  try {
    return await system.choosePaths(request);
  } catch (error) {
    // Only a missing program leads to the question in the page, and only with a window to ask in.
    // Other failures reach the caller.
    if (window && error instanceof MissingProgramError) return promptForPaths(window, request);
    throw error;
  }
}

/** Chosen paths, none for "cancelled", or a whole reply. */
function takeAnswer(file: string): string[] | object {
  const [answer, ...rest] = JSON.parse(readFileSync(file, 'utf8')) as (string | string[] | object | null)[];
  // Undefined means that the list is used up, which is a failure; null is an entry of its own and
  // means cancelled.
  if (answer === undefined) throw new Error('无法显示对话框');
  // Reading and writing back are synchronous, so two dialogs of this process cannot take the same
  // answer.
  writeFileSync(file, JSON.stringify(rest));
  if (answer === null) return [];
  return typeof answer === 'string' ? [answer] : answer;
}

function openRequest({ title, defaultPath, filters = [], properties = [] }: OpenDialogOptions): DialogRequest {
  // A folder dialog wins when both `openFile` and `openDirectory` are given.
  const kind = properties.includes('openDirectory') ? 'folder' : 'file';
  return {
    kind,
    title: title || (kind === 'folder' ? '选择文件夹' : '选择文件'),
    ...startOf(defaultPath),
    allowsSeveral: properties.includes('multiSelections'),
    createsFolder: properties.includes('createDirectory'),
    filters,
  };
}

function saveRequest({ title, defaultPath, filters = [] }: SaveDialogOptions): DialogRequest {
  const start = startOf(defaultPath);
  return { kind: 'save', title: title || '保存文件', ...start, allowsSeveral: false, createsFolder: false, filters };
}

/**
 * A path that doesn't exist counts as no folder instead of throwing.
 */
const isFolder = (path: string) => Boolean(statSync(path, { throwIfNoEntry: false })?.isDirectory());

/**
 * Splits a proposed path into a folder that exists and a name. With `/tmp` present, `/tmp` gives
 * `/tmp` and "", and `/tmp/new.txt` gives `/tmp` and `new.txt`. A bare `new.txt`, or one in a
 * missing folder, keeps its name but starts in the home folder.
 */
function startOf(path = ''): { folder: string; name: string } {
  if (isFolder(path)) return { folder: path, name: '' };
  const folder = dirname(path);
  return { folder: isAbsolute(path) && isFolder(folder) ? folder : homedir(), name: basename(path) };
}

const openReply = (filePaths: string[]): OpenDialogReply => ({ canceled: filePaths.length === 0, filePaths });
/**
 * Uses the first path alone; an empty list or an empty path counts as cancelled.
 */
const saveReply = ([filePath = '']: string[]): SaveDialogReply => ({ canceled: !filePath, filePath });
