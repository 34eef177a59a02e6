/*
 * Gathers what a page may ask of the desktop into groups of operations, which hand over to the
 * desktop in use or to the modules for the clipboard and for opening files. Those wrapped in
 * `withWindow` also need the window that asks. The desktop is fetched anew within each call, so it
 * may be provided after this module has loaded.
 */
import { readFile } from 'node:fs/promises';
import type { OpenDialogOptions, OpenDialogReply } from '#common/files';
import { type AskingWindow, withWindow } from '#common/protocol/operations';
import { getDesktop } from '#main/core/desktop';
import { copyImageToClipboard } from './clipboard';
import { openLocalPath, revealInFolder } from './opening';

async function openFileDialog(window: AskingWindow, options: OpenDialogOptions = {}): Promise<OpenDialogReply> {
  try {
    // Without `await` a rejection would pass by the `catch` below and reach the caller as an
    // error.
    return await getDesktop().showOpenDialog(window, options);
  } catch (error) {
    const { message } = error as Error;
    console.error('[dialog:openFile] failed:', message);
    return { canceled: true, filePaths: [], error: message };
  }
}

/**
 * Takes the path as given, without resolving it against the data directory, and rejects when the
 * file cannot be read.
 */
export function readFileBase64(filePath: string): Promise<string> {
  return readFile(filePath, 'base64');
}

export const dialogOperations = { openFile: withWindow(openFileDialog) };

export const shellOperations = {
  openPath: openLocalPath,
  showItemInFolder: revealInFolder,
  openExternal: (url: string) => getDesktop().openExternal(url),
};

export const clipboardOperations = { writeImage: withWindow(copyImageToClipboard) };

export const appOperations = { relaunch: () => getDesktop().restart() };

export const windowOperations = {
  minimize: withWindow((window) => getDesktop().minimize(window)),
  maximize: withWindow((window) => getDesktop().toggleMaximize(window)),
  close: withWindow((window) => getDesktop().close(window)),
  /** The system draws the title bar by itself, in its own colours. */
  setTitleBarOverlay: (_colors: { color: string; symbolColor: string }) => {},
};
