// Loads the libraries, so import it only where a document is read.
import JSZip from 'jszip';
import mammoth from 'mammoth';
import { writeFormula, writeRaised } from '#common/formulas';

/** They stand around raised text on its way through the library, and in no text that people write. */
const [RAISED, END] = ['\ufdd0', '\ufdd1'];
const AFTER_BASE = new RegExp(`(?<=[\\p{L}\\d)\\]])${RAISED}([^${END}]*)${END}`, 'gu');
const RAISED_RUN =
  /(<w:r(?: [^>]*)?>\s*<w:rPr>(?:(?!<\/w:rPr>|<w:rPrChange).)*<w:vertAlign w:val="superscript"\/>.*?<\/w:rPr>)(.*?)(?=<\/w:r>)/gs;

/** Puts into text what the library would leave out: formulas, line breaks, and that something is raised. */
function keepForm(xml: string): string {
  const text = (content: string) => `<w:t xml:space="preserve">${content}</w:t>`;
  return xml
    .replace(/<\/?m:oMathPara>/g, '')
    .replace(/<m:oMath>.*?<\/m:oMath>/gs, (formula) => `<w:r>${text(writeFormula(formula))}</w:r>`)
    .replace(/<w:(?:br|cr)(?: [^>]*)?\/>/g, text('\n'))
    .replace(RAISED_RUN, `$1${text(RAISED)}$2${text(END)}`);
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
