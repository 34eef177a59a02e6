// Names that another system gave to its files and this one does not take.
import { existsSync } from 'node:fs';
import { basename, dirname, extname, join } from 'node:path';
import { getStagingDir } from '../folders';

const LINUX_NAME_BYTES = 255;
/** From "?" to "？", as it is also written in Chinese */
const TO_FULL_WIDTH = 0xfee0;

function split(name: string): [stem: string, ending: string] {
  const ending = extname(name);
  return [name.slice(0, name.length - ending.length), ending];
}

function nameHere(name: string): string {
  if (process.platform === 'linux' && Buffer.byteLength(name) > LINUX_NAME_BYTES) {
    const [stem, ending] = split(name);
    return [...stem].slice(0, 50).join('') + [...ending].slice(0, 10).join('');
  }
  if (process.platform !== 'win32') return name;
  return name
    .replace(/[<>:"|?*]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) + TO_FULL_WIDTH))
    .replace(/\p{Cc}/gu, '_')
    .replace(/[. ]$/, '$&_')
    .replace(/^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i, '_$&');
}

/** Whether the disk of the data directory takes "A" and "a" for the same name. */
function ignoresCase(): boolean {
  const folder = getStagingDir();
  return existsSync(join(dirname(folder), basename(folder).toUpperCase()));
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
    const [stem, ending] = split(nameHere(path.slice(start)));
    let place = folder + stem + ending;
    for (let number = 2; taken.has(comparable(place)); number++) place = `${folder}${stem} (${number})${ending}`;
    taken.add(comparable(place));
    places.set(path, place);
    return place;
  };
}
