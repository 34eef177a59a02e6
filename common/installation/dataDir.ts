export interface DataDirResult {
  ok: boolean;
  /** Why the directory was refused. */
  reason?: string;
  /** Whether the accepted directory comes into use at the next start. */
  needsRelaunch?: boolean;
}
