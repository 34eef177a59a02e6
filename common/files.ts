// Records of dialogs and of the user's files, as the desktop layer, the back end and the pages exchange them.

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface OpenDialogOptions {
  title?: string;
  /** The folder in which the dialog opens, or the proposed file. */
  defaultPath?: string;
  filters?: FileFilter[];
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'createDirectory')[];
}

export interface OpenDialogReply {
  canceled: boolean;
  filePaths: string[];
  /** Why no dialog could be shown. */
  error?: string;
}

export interface SaveDialogOptions {
  title?: string;
  /** The proposed file: a name, or a whole path. */
  defaultPath?: string;
  filters?: FileFilter[];
}

export interface SaveDialogReply {
  canceled: boolean;
  filePath: string;
}

export interface RevealResult {
  success: boolean;
  path?: string;
  /** The folder was opened, since the file itself is gone. */
  fallback?: 'parent';
  error?: string;
}

export interface ClipboardImageResult {
  success: boolean;
  error?: string;
}

export interface ThumbnailPreloadResult {
  /** Files whose thumbnail exists now. */
  ready: number;
  /** Files that had to be made. */
  queued: number;
  failed: number;
}
