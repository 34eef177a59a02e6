import { readFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';

/** Reads a picture that a page names by its path; nothing when there is none to read. */
export function readPicture(pagePath: string, reference: string): Buffer | undefined {
  try {
    return readFileSync(resolve(dirname(pagePath), reference));
  } catch {
    return undefined;
  }
}
