// What the scripts that brand, package and release have in common.
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** A failure that whoever runs the script can mend: its message says all, and no stack is shown. */
export class Refusal extends Error {}

export const readJson = (path) => JSON.parse(readFileSync(path, 'utf8'));

export const jsonText = (value) => `${JSON.stringify(value, null, 2)}\n`;

/** Creates missing folders on the way. */
export function writeFile(path, content, options) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content, options);
}

/** Always with a filter: without one, Node.js 22 crashes on Windows when a path holds Chinese. */
export function copy(from, to, filter = () => true) {
  cpSync(from, to, { recursive: true, dereference: true, filter });
}
