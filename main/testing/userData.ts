// The folders of a test, in place of the user's.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';
import { provideSeeders } from '#main/core/store/database';
import { runSeeders } from '#main/seeders';

/** Gives this test file a user-data folder of its own, which is also its data directory, and removes it at the end. */
export function useTemporaryUserData(): string {
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-test-'));
  process.env.TRELLISK_USER_DATA = folder;
  provideSeeders(runSeeders);
  afterAll(async () => {
    const { closeDatabase } = await import('#main/core/store/database');
    closeDatabase();
    rmSync(folder, { recursive: true, force: true });
  });
  return folder;
}
