import type { BackupOutcome } from '#common/backup';

/** For operations that answer their failure instead of throwing it. */
export function failure(error: unknown): BackupOutcome {
  return { success: false, error: error instanceof Error ? error.message : String(error) };
}
