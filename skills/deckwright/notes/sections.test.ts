/*
 * Checks splitSections on whole documents: a table shows which pages the headings find, and a
 * second test shows which text ends up under each page.
 */
import { expect, test } from 'vitest';
import { splitSections } from './sections';

// In the third row "1. Agenda" goes to 01_cover, since a page number is tried before a part of the
// name; "p_1" means that page again and adds no key.
test.each([
  { why: 'exact names', stems: ['01_cover', '02_a'], titles: ['02_a', '01_cover'], pages: ['02_a', '01_cover'] },
  { why: 'names but for case and marks', stems: ['01_cover', '11_cover'], titles: ['01 Cover!'], pages: ['01_cover'] },
  {
    why: 'numbers, which win over words',
    stems: ['01_cover', '02_agenda', '12_end'],
    titles: ['1. Agenda', 'Slide 2', '第12张 谢谢', 'p_1'],
    pages: ['01_cover', '02_agenda', '12_end'],
  },
  {
    why: 'a part of the name',
    stems: ['01_封面', '02_agenda'],
    titles: ['封面', 'AGENDA'],
    pages: ['01_封面', '02_agenda'],
  },
  { why: 'a number that two pages share', stems: ['01_a', '01_b'], titles: ['1'], pages: [] },
  { why: 'a whole number, not its first digit', stems: ['1_intro', '10_end'], titles: ['10'], pages: ['10_end'] },
  { why: 'marks alone', stems: ['01_a', '——'], titles: ['…'], pages: [] },
])('headings find their pages by $why', ({ stems, titles, pages }) => {
  const document = titles.map((title) => `# ${title}\nText`).join('\n');
  expect([...splitSections(document, stems).sections.keys()]).toEqual(pages);
});

test('a section keeps its text, without rules and without what stood before the first page', () => {
  const document = [
    '# Speech',
    'Draft',
    '# 01_a',
    '',
    'One',
    '---',
    '## Aside',
    '- - -',
    ' *** ',
    '# 02_b',
    '# 01_a',
    'More',
    '# 01_a',
    '',
  ];
  // The lines end in CRLF, but the sections come back with LF. "- - -" stays because a rule needs
  // three marks in a row, and the empty last section of 01_a adds nothing to the joined text.
  const { sections, unmatchedHeadings } = splitSections(document.join('\r\n'), ['01_a', '02_b']);
  expect([...sections]).toEqual([
    ['01_a', 'One\n## Aside\n- - -\n\nMore'],
    ['02_b', ''],
  ]);
  expect(unmatchedHeadings).toEqual(['Speech', 'Aside']);
});
