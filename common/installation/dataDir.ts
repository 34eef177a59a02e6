export interface DataDirResult {
  ok: boolean;
  /** Why the directory was refused. */
  reason?: string;
  /** Whether the accepted directory comes into use at the next start. */
  needsRelaunch?: boolean;
}

/** Data that a start expected and did not find */
export interface MissingData {
  what: 'directory' | 'database';
  path: string;
  /** The directory into which new work goes */
  usedInstead: string;
}
