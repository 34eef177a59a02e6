import { type CellObject, SSF } from '@e965/xlsx';

/** What stands for itself in a format: texts in quotes, escaped characters, widths, colours, conditions, currencies. */
const LITERAL = /("[^"]*"|[\\_*].|\[(?!\$-)[^\]]*\])/;
/** Digits with a point among them that is only a character, as in 1234.6万, and a comma behind them for each thousand. */
const MOVED_POINT = /([#0,]+)(?:\\\.|"\.")([#0]+)(,+)/g;

/** A format in words that the library understands as Excel does. */
function readableFormat(format: string): string {
  const pieces = format
    .replace(/^m\/d\/yy(?!y)/, 'yyyy/m/d') // the computer's own dates, as they are in China
    .replace(/^\[\$-F800\][^;]*/i, 'yyyy年m月d日')
    .split(LITERAL);
  const readable = pieces.map((piece, index) =>
    index % 2
      ? piece
      : piece
          .replace(/\[\$-[^\]]*\]/g, '') // a language, for which it would write a dollar sign
          .replace(/(上午\/下午)|[^ -~]+/g, (text, noon?: string) => noon ?? `"${text}"`)
          .replace(/!\.|(?<=[dmy])\.(?!0)/gi, '\\.')
          .replace(/a{3,4}/g, (weekday) => weekday.replaceAll('a', 'd')),
  );
  return readable.join('').replace(/^general(?=.)/i, '""$&'); // else it would leave out what follows
}

/** Gives a number's cell the text that Excel shows, but whole numbers all their digits: they may name an order. */
export function showNumber(cell: CellObject, date1904?: boolean): void {
  const value = cell.v as number;
  const isWhole = Number.isInteger(value);
  // the library names no format for the dates that Chinese programs know by number alone
  const named = cell.z ?? (/^\d+\/\d+\/\d\d$/.test(cell.w ?? '') ? 'm/d/yy' : undefined);
  if (named === undefined) return;
  const format = readableFormat(String(named));
  if (/^(?:general|@)$/i.test(format)) {
    if (isWhole && Math.abs(value) < 1e21) cell.w = String(value);
    return;
  }
  const sign = value < 0 && !/;(?!@)/.test(format) ? '-' : '';
  const shown = format.replace(MOVED_POINT, (_, whole: string, decimals: string, commas: string) => {
    const scaled = Math.abs(value) / 1000 ** commas.length / 10 ** decimals.length;
    return `"${sign}${SSF.format(`${whole}.${decimals}`, scaled)}"`;
  });
  try {
    // a price of 4.675 lies a little below that, but is rounded up
    cell.w = SSF.format(shown, isWhole ? value : value * (1 + Number.EPSILON), { date1904 });
  } catch {
    // the library shows a number plainly when it can't read its format
  }
}
