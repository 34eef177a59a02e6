import { copyFileSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, parse } from 'node:path';

/** The path itself when nothing lies there, else the first free one of `name_2.ext`, `name_3.ext` and so on. */
export function ensureUnique(path: string, firstNumber = 2): string {
  const { dir, name, ext } = parse(path);
  let free = path;
  for (let number = firstNumber; existsSync(free); number += 1) free = join(dir, `${name}_${number}${ext}`);
  return free;
}

/** Copies a file, or a folder with all that is in it, to a path at which nothing lies. */
export function copyTree(source: string, target: string): void {
  if (!statSync(source).isDirectory()) {
    copyFileSync(source, target);
    return;
  }
  mkdirSync(target);
  for (const name of readdirSync(source)) copyTree(join(source, name), join(target, name));
}

/** Writes a file beside its target and renames it: a failure leaves the former file whole and no part of the new one. */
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
