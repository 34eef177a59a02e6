// What the desktop layer offers to the services of the back end.
import type { OpenDialogOptions, OpenDialogReply, SaveDialogOptions, SaveDialogReply } from '#common/files';
import type { AskingWindow } from '#common/protocol/operations';

export interface Desktop {
  /** Fails when no dialog can be shown. A second dialog of one window answers as cancelled while the first is open. */
  showOpenDialog(window: AskingWindow | undefined, options: OpenDialogOptions): Promise<OpenDialogReply>;
  showSaveDialog(window: AskingWindow | undefined, options: SaveDialogOptions): Promise<SaveDialogReply>;
  /** Opens a file or folder with its default program; answers the system's error text, "" on success. */
  openPath(path: string): Promise<string>;
  /** Shows a file selected in the system's file manager. */
  showItemInFolder(path: string): Promise<void>;
  /** Opens an http, https or mailto address with the system; fails for any other. */
  openExternal(url: string): Promise<void>;
  /** Controls of the window that asked; they fail for a browser tab, which has none of ours. */
  minimize(window: AskingWindow): Promise<void>;
  toggleMaximize(window: AskingWindow): Promise<void>;
  close(window: AskingWindow): Promise<void>;
  /** Ends this process once the quit steps are done. */
  quit(): Promise<void>;
  /** The same, and starts the application again. */
  restart(): Promise<void>;
}
