import type { BackupOutcome } from '#common/backup';
import { messageOf } from '#common/errors';

/** For operations that answer their failure instead of throwing it. */
export function failure(error: unknown): BackupOutcome {
  return { success: false, error: messageOf(error) };
}
