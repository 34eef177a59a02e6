// Node.js reads GB18030, which holds the GBK of Chinese Windows, but does not write it.

const SHORT_CODES = 126 * 190;
const LONG_CODES = 39_420;
/** The first long code of a character beyond U+FFFF */
const SUPPLEMENTARY = 189_000;

function longCode(index: number): number[] {
  const digit = (value: number, base: number) => Math.floor(value) % base;
  return [
    0x81 + digit(index / 12_600, 126),
    0x30 + digit(index / 1260, 10),
    0x81 + digit(index / 10, 126),
    0x30 + (index % 10),
  ];
}

function codeAt(index: number): number[] {
  if (index >= SHORT_CODES) return longCode(index - SHORT_CODES);
  const end = 0x40 + (index % 190);
  return [0x81 + Math.floor(index / 190), end < 0x7f ? end : end + 1];
}

function listCharacters(): string {
  const codes = Buffer.alloc(2 * SHORT_CODES + 4 * LONG_CODES);
  let end = 0;
  for (let index = 0; index < SHORT_CODES + LONG_CODES; index++) for (const byte of codeAt(index)) codes[end++] = byte;
  return new TextDecoder('gb18030').decode(codes);
}

/** As Chinese Windows writes them: it knows no other codes for them, and price lists are full of them. */
const WINDOWS_CODES = new Map([
  ['€', [0x80]],
  ['¥', [0xa3, 0xa4]],
]);

/** Where the code of each character up to U+FFFF stands in the order of codes */
let places: Map<string, number> | undefined;

function listPlaces(): Map<string, number> {
  const found = new Map<string, number>();
  const renamed: number[] = [];
  for (const [index, character] of [...listCharacters()].entries()) {
    const earlier = found.get(character);
    if (earlier === undefined) found.set(character, index);
    else renamed.push(earlier);
  }
  // A few signs stood among the characters for private use before Unicode took them in, and now read as what they became.
  renamed.sort((a, b) => a - b);
  for (let point = 0xe000; point < 0xf900 && renamed.length; point++) {
    const character = String.fromCharCode(point);
    if (!found.has(character)) found.set(character, renamed.shift() as number);
  }
  return found;
}

export function encodeGb18030(text: string): Buffer {
  places ??= listPlaces();
  const known = places;
  const codeOf = (character: string) => {
    const point = character.codePointAt(0) ?? 0;
    if (point < 0x80) return point;
    if (point > 0xffff) return longCode(SUPPLEMENTARY + point - 0x10000);
    const place = known.get(character);
    return WINDOWS_CODES.get(character) ?? (place === undefined ? 0x3f : codeAt(place));
  };
  return Buffer.from([...text.toWellFormed()].flatMap(codeOf));
}
