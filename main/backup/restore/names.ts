// Where the files of an archive lie here: another system may take names that this one does not.
import { existsSync } from 'node:fs';
import { extname, join } from 'node:path';
import { getDataDir } from '#main/core/installation/dataDir';
import { nameHere } from '#main/core/paths';
import { BACKUP_DIR } from '../folders';

/** Whether the disk of the data directory takes "A" and "a" for the same name. */
function ignoresCase(): boolean {
  return existsSync(join(getDataDir(), BACKUP_DIR.toUpperCase()));
}

/** Answers for each path of an archive the one under which its file can lie here. No two are the same. */
export function createPlaces(): (path: string) => string {
  const places = new Map<string, string>();
  const taken = new Set<string>();
  const comparable = ignoresCase() ? (path: string) => path.normalize().toUpperCase() : (path: string) => path;

  return function placeOf(path): string {
    const known = places.get(path);
    if (known !== undefined) return known;
    const start = path.lastIndexOf('/') + 1;
    const folder = start ? `${placeOf(path.slice(0, start - 1))}/` : '';
    const name = nameHere(path.slice(start));
    const ending = extname(name);
    const stem = name.slice(0, name.length - ending.length);
    let place = folder + name;
    for (let number = 2; taken.has(comparable(place)); number++) place = `${folder}${stem} (${number})${ending}`;
    taken.add(comparable(place));
    places.set(path, place);
    return place;
  };
}
