// Records of the agents' tools that pages see.

/** What a waiting file write would do, for the user to consent to. */
export interface FileWritePreview {
  type: 'file_write';
  action: 'write' | 'append' | 'write_json';
  /** The resolved target. */
  path: string;
  /** A file is there; false for a folder. */
  exists: boolean;
  /** No text file, by its content or its name: nothing is written to it, and nobody is asked. */
  isBinary: boolean;
  tooLarge: boolean;
  /** Absent when there is no readable text file. */
  currentContent?: string;
  /** The file's whole text after the write. */
  newContent: string;
}

export interface SkillRunResult {
  success: boolean;
  result?: unknown;
  error?: string;
  /** Milliseconds. */
  duration: number;
}
