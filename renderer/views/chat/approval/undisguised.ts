// What a model asks for, written so that none of it passes for something else or pushes the rest out of sight.

/** What draws nothing: white space of every kind, and characters without a glyph */
const BLANK = String.raw`[\s\p{Default_Ignorable_Code_Point}\u2800]`;
const BLANKS = new RegExp(`${BLANK}+`, 'gu');
const BLANKS_IN_JSON = new RegExp(String.raw`(?:${BLANK}|(?<!\\)\\[nrtf])+`, 'gu');
/** More than code needs for its indentation or between its parts */
const MANY_BLANKS = 60;
const MANY_LINES = 6;

const DATA_URL = /^data:[\w.+/-]+(?:;[\w.=+-]+)*;base64,[\w+/=-]*$/;
const SHOWN_DATA_URL = 60;

/** Without a glyph, except where it joins or colours an emoji, and ends of lines that only some programs know */
const UNSEEN =
  /(?<!\p{Emoji}\ufe0f?)[\u200d\ufe0f]|(?![\u200d\ufe0f])\p{Default_Ignorable_Code_Point}|[\u2028\u2029]|\r(?!\n|$)/gu;

/** What nobody would see, and what turns the direction of a text, stands as its escape. */
export function escapeUnseen(text: string): string {
  return text.replace(UNSEEN, (character) => {
    const code = Number(character.codePointAt(0)).toString(16);
    return code.length > 4 ? `\\u{${code}}` : `\\u${code.padStart(4, '0')}`;
  });
}

/** The same, and a long run of blanks stands as its count. */
export function undisguise(text: string, blanks = BLANKS): string {
  const counted = text.replace(blanks, (run) => {
    const count = run.replace(/\\./g, ' ').length;
    const lines = run.split('\n').length - 1;
    if (count <= MANY_BLANKS && lines <= MANY_LINES) return run;
    const edge = lines ? '\n' : ' ';
    return `${edge}⟨${count} 个空白字符⟩${edge}`;
  });
  return escapeUnseen(counted);
}

/** Arguments as JSON, without the bytes of their pictures. */
export function describeArguments(args: unknown): string {
  const shorten = (_key: string, value: unknown) =>
    typeof value === 'string' && value.length > SHOWN_DATA_URL && DATA_URL.test(value)
      ? `${value.slice(0, SHOWN_DATA_URL)}…`
      : value;
  return undisguise(JSON.stringify(args, shorten, 2) ?? '', BLANKS_IN_JSON);
}
