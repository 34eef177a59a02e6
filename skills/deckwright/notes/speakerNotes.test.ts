/*
 * Pins down mdToPlainText on one sample: paired double underscores vanish from headings but stay
 * in other lines, and runs of blank lines shrink to one.
 */
import { expect, test } from 'vitest';
import { mdToPlainText } from './speakerNotes';

test('notes become the plain lines that are shown under a slide', () => {
  const markdown = [
    '## __Plan__',
    '- **one**',
    '  - two __kept__\r',
    '',
    '',
    '**A** and **B** with *italics*, __kept__ & <b>',
    '#',
    '1. first',
    '# **End** ',
    '',
  ];
  expect(mdToPlainText(markdown.join('\n'))).toBe(
    'Plan\n\n* one\n* two __kept__\n\nA and B with *italics*, __kept__ & <b>\n1. first\nEnd',
  );
});
