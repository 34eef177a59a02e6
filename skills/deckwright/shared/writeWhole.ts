import { renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** Writes a file beside its target and renames it, so that a failure leaves the former file whole and no part of the new. */
export function writeWhole(path: string, data: Buffer): void {
  const draft = join(dirname(path), `.deckwright-${process.pid}.tmp`);
  try {
    writeFileSync(draft, data);
    renameSync(draft, path);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}
