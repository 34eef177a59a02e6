import type { FileFilter } from '#common/files';

export interface DialogRequest {
  kind: 'file' | 'folder' | 'save';
  title: string;
  /** Where the dialog opens. */
  folder: string;
  /** The proposed file name, or "". */
  name: string;
  allowsSeveral: boolean;
  /** Whether a folder may be named that does not exist yet. */
  createsFolder: boolean;
  filters: FileFilter[];
}

/** What differs between operating systems. */
export interface System {
  /** Absolute paths in the chosen order, none when the user cancels. Fails when the dialog cannot be shown. */
  choosePaths(request: DialogRequest): Promise<string[]>;
  /** Shows a message. This process may end once it has settled: the message stays, or has been read. */
  showError(title: string, text: string): Promise<void>;
  /** Opens a file, folder or address with its default program; answers the system's error text, "" on success. */
  open(target: string): Promise<string>;
  reveal(path: string): Promise<void>;
}
