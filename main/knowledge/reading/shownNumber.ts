import type { CellObject } from '@e965/xlsx';
import { format, getFormatDateInfo } from 'numfmt';

/** The formatter counts days from 1900, workbooks that a Mac began from 1904. */
const DAYS_TO_1904 = 1462;

/** A workbook's format as Excel takes it in China. */
const localFormat = (named: string) =>
  named
    .replace(/^m\/d\/yy(?!y)/, 'yyyy/m/d')
    .replace(/^\[\$-(?:F800|x-sysdate)\][^;]*/i, 'yyyy年m月d日')
    .replace(/\[\$([^-[\]]*)-[^[\]]*\]/g, '"$1"') // a currency, whose language would change points and commas
    .replaceAll('!.', '\\.')
    .replace(/"?上午\/下午 ?"?/, 'AM/PM');

/** Gives a number's cell the text that Excel shows, but whole numbers all their digits: they may name an order. */
export function showNumber(cell: CellObject, date1904?: boolean): void {
  const value = cell.v as number;
  // the library names no format for the dates that Chinese programs know by number alone
  const named = cell.z ?? (/^\d+\/\d+\/\d\d$/.test(cell.w ?? '') ? 'm/d/yy' : undefined);
  if (named === undefined) return;
  const local = localFormat(String(named));
  if (Number.isInteger(value) && Math.abs(value) < 1e21 && /^(?:"")?(?:general|@|0)$/i.test(local)) {
    cell.w = String(value);
    return;
  }
  try {
    const isDate = getFormatDateInfo(local).type.startsWith('date');
    cell.w = format(local, isDate && date1904 ? value + DAYS_TO_1904 : value, {
      locale: /a{3}|上午|\[\$-\w*804\]/i.test(String(named)) ? 'zh-CN' : 'en-US',
      dateSpanLarge: !isDate, // times may be negative
      dateErrorThrows: true,
    });
  } catch {
    cell.w ||= String(value); // no date, or a format that Excel itself would not take
  }
}
