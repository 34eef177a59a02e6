// Loads the library, so import it only where a document is read.
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { PDFParse } from 'pdf-parse';
import { replaceRadicals } from './radicals';

export async function extractPdf(bytes: Buffer): Promise<string> {
  const parser = new PDFParse({ data: new Uint8Array(bytes), ...getPdfParseOptions() });
  try {
    return replaceRadicals((await parser.getText({ pageJoiner: '' })).text);
  } finally {
    await parser.destroy();
  }
}

/** Many Chinese documents rely on character maps that lie beside the PDF engine. It wants plain paths, no addresses. */
function getPdfParseOptions() {
  try {
    const { resolve } = createRequire(import.meta.url);
    const engine = dirname(createRequire(resolve('pdf-parse')).resolve('pdfjs-dist/package.json'));
    return {
      cMapUrl: `${join(engine, 'cmaps')}/`,
      cMapPacked: true,
      standardFontDataUrl: `${join(engine, 'standard_fonts')}/`,
      useSystemFonts: true,
      disableFontFace: false,
    };
  } catch {
    return {};
  }
}
