import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { SaxesParser } from 'saxes';
import { messageOf } from './tool';

/** A bare "&", for which the parser would name the line of the next ";"; comments and CDATA sections may hold one. */
const BARE_AMPERSAND = /<!--[\s\S]*?-->|<!\[CDATA\[[\s\S]*?\]\]>|&(?!#\d+;|#x[\da-f]+;|[\w:.-]+;)/gi;

/** The first fault that keeps a page from being well-formed XML, with its line. Its slide would be blank. */
export function findXmlFault(page: string): string | undefined {
  for (const { 0: found, index } of page.matchAll(BARE_AMPERSAND)) {
    if (found === '&') return `line ${page.slice(0, index).split('\n').length}: a bare "&" must be written "&amp;"`;
  }
  try {
    new SaxesParser({ xmlns: true }).write(page).close();
    return undefined;
  } catch (error) {
    return messageOf(error).replace(/^(\d+):\d+/, 'line $1');
  }
}

/** One line for each of these pages that is not well-formed XML. */
export function listXmlFaults(folder: string, pages: string[]): string[] {
  return pages.flatMap((name) => {
    const fault = findXmlFault(readFileSync(join(folder, name), 'utf8'));
    return fault ? `${name} is not well-formed XML: ${fault}` : [];
  });
}
