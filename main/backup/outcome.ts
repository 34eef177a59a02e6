import { messageOf } from '#common/errors';
import type { BackupOutcome } from '#common/installation/backup';

/** For operations that answer their failure instead of throwing it. */
export function failure(error: unknown): BackupOutcome {
  return { success: false, error: messageOf(error) };
}
