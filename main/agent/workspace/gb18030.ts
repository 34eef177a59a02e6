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

/** All characters up to U+FFFF, in the order of their codes */
let characters: string | undefined;

function listCharacters(): string {
  const codes = Buffer.alloc(2 * SHORT_CODES + 4 * LONG_CODES);
  let end = 0;
  for (let index = 0; index < SHORT_CODES + LONG_CODES; index++) for (const byte of codeAt(index)) codes[end++] = byte;
  return new TextDecoder('gb18030').decode(codes);
}

export function encodeGb18030(text: string): Buffer {
  characters ??= listCharacters();
  const known = characters;
  const codeOf = (character: string) => {
    const point = character.codePointAt(0) ?? 0;
    if (point < 0x80) return point;
    if (point > 0xffff) return longCode(SUPPLEMENTARY + point - 0x10000);
    const index = known.indexOf(character);
    return index < 0 ? 0x3f : codeAt(index); // a few for private use have no code
  };
  return Buffer.from([...text.toWellFormed()].flatMap(codeOf));
}
