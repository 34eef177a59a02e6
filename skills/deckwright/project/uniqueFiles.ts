import { copyFileSync, existsSync, mkdirSync, readdirSync, renameSync, statSync } from 'node:fs';
import { join, parse } from 'node:path';

/** The path itself when nothing lies there, else the first free one of `name_2.ext`, `name_3.ext` and so on. */
export function ensureUnique(path: string): string {
  const { dir, name, ext } = parse(path);
  let free = path;
  for (let number = 2; existsSync(free); number += 1) free = join(dir, `${name}_${number}${ext}`);
  return free;
}

/** Brings a file, or a folder with all that is in it, to a free path like the given one, and returns that path. */
export function archive(source: string, target: string, move: boolean): string {
  const path = ensureUnique(target);
  if (move) renameSync(source, path);
  else copy(source, path);
  return path;
}

function copy(source: string, target: string): void {
  if (!statSync(source).isDirectory()) {
    copyFileSync(source, target);
    return;
  }
  mkdirSync(target);
  for (const name of readdirSync(source)) copy(join(source, name), join(target, name));
}
