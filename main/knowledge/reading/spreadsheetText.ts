// Loads the library, so import it only where a workbook is read.
import * as xlsx from '@e965/xlsx';
import { decodeText } from '#common/textEncoding';
import { showNumber } from './shownNumber';

/** An archive, a compound file, or the oldest workbooks */
const WORKBOOK_START = /^(?:504b|d0cf11e0|090[0248])/;
const TEXT_TEST_LENGTH = 8192;

/** Many programs export text or HTML under a workbook's name. The library would take any bytes for that, as Latin-1. */
function exportedText(bytes: Buffer): string {
  const text = decodeText(bytes);
  const isControl = (character: string) => character < '\t' || (character > '\r' && character < '\x1a');
  if ([...text.slice(0, TEXT_TEST_LENGTH)].some(isControl)) throw new Error('不是有效的表格文件');
  return text;
}

export function extractSpreadsheet(bytes: Buffer): string {
  const workbook = WORKBOOK_START.test(bytes.toString('hex', 0, 4))
    ? xlsx.read(bytes, { type: 'buffer', cellNF: true })
    : xlsx.read(exportedText(bytes), { type: 'string', raw: true, cellNF: true });
  const date1904 = workbook.Workbook?.WBProps?.date1904;
  const sheets = workbook.SheetNames.flatMap((name) => {
    const sheet = workbook.Sheets[name];
    return sheet ? [{ name, sheet, range: filledRange(sheet) }] : [];
  });
  if (sheets.every(({ range }) => !range)) return '';
  return sheets
    .map(({ name, sheet, range }) => {
      if (!range) return `# ${name}\n`;
      for (const cell of Object.values(sheet) as xlsx.CellObject[]) if (cell?.t === 'n') showNumber(cell, date1904);
      sheet['!ref'] = xlsx.utils.encode_range(range);
      return `# ${name}\n${xlsx.utils.sheet_to_csv(sheet, { blankrows: false, strip: true })}`;
    })
    .join('\n\n');
}

/** From the first cell to the last filled one: a sheet may claim a million empty rows. */
function filledRange(sheet: xlsx.WorkSheet): xlsx.Range | undefined {
  let end: xlsx.CellAddress | undefined;
  for (const [address, cell] of Object.entries(sheet)) {
    if (address.startsWith('!') || cell?.v === undefined || cell.v === '') continue;
    const { r, c } = xlsx.utils.decode_cell(address);
    end = { r: Math.max(end?.r ?? 0, r), c: Math.max(end?.c ?? 0, c) };
  }
  return end && { s: { r: 0, c: 0 }, e: end };
}
