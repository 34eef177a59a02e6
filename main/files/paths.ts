import { join } from 'node:path';
import { isAbsolutePath } from '../../common/localFile.js';
import { getDataDir } from '../core/dataDir.js';

/** Where a stored path lies on this machine: records name files relative to the data directory, or absolutely. */
export function getAbsolutePath(relPath: string): string {
  return isAbsolutePath(relPath) ? relPath : join(getDataDir(), relPath);
}
