// Loads the libraries, so import it only where a document is read.
import JSZip from 'jszip';
import mammoth from 'mammoth';
import { writeFormula, writeRaised } from '#common/formulas';

/** They stand around raised text on its way through the library, and in no text that people write. */
const [RAISED, END] = ['\ufdd0', '\ufdd1'];
const AFTER_BASE = new RegExp(`(?<=[\\p{L}\\d)\\]])${RAISED}([^${RAISED}${END}]*)${END}`, 'gu');
const RUN = /(?=<w:r[ >])/;
const IS_RAISED = /^<w:r[^>]*>\s*<w:rPr>(?:(?!<\/w:rPr>|<w:rPrChange).)*<w:vertAlign w:val="superscript"\s*\/>/s;

const markRaised = (run: string) =>
  IS_RAISED.test(run) ? run.replace(/(<w:t(?: [^<>]*)?>)([^<]*)/g, `$1${RAISED}$2${END}`) : run;

/** Puts into text what the library would leave out: formulas, line breaks, and that something is raised. */
function keepForm(xml: string): string {
  const text = (content: string) => `<w:t xml:space="preserve">${content}</w:t>`;
  return xml
    .replace(/<\/?m:oMathPara(?: [^<>]*)?>/g, '')
    .replace(
      /<m:oMath[ >](?:(?!<m:oMath[ >]).)*?<\/m:oMath>/gs,
      (formula) => `<w:r>${text(writeFormula(formula))}</w:r>`,
    )
    .replace(/<w:(?:br|cr)(?: [^<>]*)?\/>/g, text('\n'))
    .split(RUN)
    .map(markRaised)
    .join('');
}

export async function extractWord(bytes: Buffer): Promise<string> {
  const archive = await JSZip.loadAsync(bytes);
  archive.remove('word/media');
  for (const part of archive.file(/^word\/document\d*\.xml$/)) {
    archive.file(part.name, keepForm(await part.async('string')), { compression: 'STORE' });
  }
  // all other parts stay as they are compressed
  const buffer = await archive.generateAsync({ type: 'nodebuffer', compression: 'DEFLATE' });
  const { value } = await mammoth.extractRawText({ buffer });
  return value
    .replaceAll(END + RAISED, '') // an exponent often comes in pieces
    .replace(AFTER_BASE, (_, raised: string) => writeRaised(raised))
    .replace(new RegExp(`[${RAISED}${END}]`, 'g'), '');
}
