import { createTitleMatcher } from './matchTitle';

interface Notes {
  /** Each page's text by the page's stem, in the order in which the pages were first named. */
  sections: Map<string, string>;
  unmatchedHeadings: string[];
}

/** Cuts a document into the pages' notes: a section runs from the heading that names its page to the next such one. */
export function splitSections(text: string, stems: string[]): Notes {
  const matchTitle = createTitleMatcher(stems);
  const sections = new Map<string, string>();
  const unmatchedHeadings: string[] = [];
  let current: { stem: string; lines: string[] } | undefined;

  function closeSection() {
    if (!current) return;
    const added = current.lines.join('\n').trim();
    const former = sections.get(current.stem);
    if (former === undefined) sections.set(current.stem, added);
    else if (added) sections.set(current.stem, `${former}\n\n${added}`.trim());
  }

  for (const line of text.split(/\r?\n/)) {
    const title = /^#{1,6}\s*(.+)$/s.exec(line)?.[1]?.trim();
    const stem = title === undefined ? undefined : matchTitle(title);
    if (stem !== undefined) {
      closeSection();
      current = { stem, lines: [] };
      continue;
    }
    if (title !== undefined) unmatchedHeadings.push(title);
    const isRule = /^\s*[-*]{3,}\s*$/.test(line);
    if (!isRule) current?.lines.push(line);
  }
  closeSection();
  return { sections, unmatchedHeadings };
}
