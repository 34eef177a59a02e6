import { existsSync, readdirSync } from 'node:fs';

/** The names of the SVG pages that lie directly in a folder, in page order: by code units, never by a locale. */
export function listPages(folder: string): string[] {
  if (!existsSync(folder)) return [];
  return readdirSync(folder)
    .filter((name) => name.endsWith('.svg'))
    .sort();
}
