// The description of a release, in the form that main/updates/updateFeed.ts reads.
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFile } from '../common.mjs';

/** Describes files that lie beside the description. Answers all that has to be uploaded. */
export function writeFeed(folder, { description, version, files }) {
  const entries = files.map((name) => {
    const bytes = readFileSync(join(folder, name));
    const sha512 = createHash('sha512').update(bytes).digest('base64');
    return `  - url: ${encodeURIComponent(name)}\n    sha512: ${sha512}\n    size: ${bytes.length}\n`;
  });
  const date = new Date().toISOString();
  writeFile(join(folder, description), `version: ${version}\nreleaseDate: '${date}'\nfiles:\n${entries.join('')}`);
  return [...files, description];
}
