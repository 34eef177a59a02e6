/*
 * Measures how much text the presentation skill gives an agent to read: the length of its main
 * instructions, of its longest other file as a tool answers it, and an estimate of tokens for a
 * fixed list of files.
 */
import { answerTo, readableFiles, readShipped } from '#e2e/deck/deckFiles';
import { estimateTokens } from '#main/agent/context/promptBudget';

/** With the longest of the three styles, and one chart. */
const BEFORE_THE_FIRST_PAGE = [
  'SKILL.md',
  ...['strategist', 'executor-base', 'shared-standards', 'executor-consultant-top'].map(
    (name) => `references/${name}.md`,
  ),
  ...['design_spec_reference.md', 'spec_lock_reference.md', 'charts/charts_index.json', 'charts/kpi_cards.svg'].map(
    (name) => `templates/${name}`,
  ),
];

export const measurements = [
  {
    name: 'the instructions of the presentation skill',
    run: () => ({ value: readShipped('SKILL.md').length, unit: 'characters', aim: 'at most 11,000' }),
  },
  {
    name: 'its longest other file, as file_ops answers it',
    run: () => ({
      value: Math.max(...readableFiles().map((name) => answerTo(name).length)),
      unit: 'characters',
      aim: 'at most 12,000',
    }),
  },
  {
    name: 'what a plain deck reads before its first page',
    // Joined before the estimate, so that the files are counted as one text, each in the form
    // answerTo gives it.
    run: () => ({
      value: estimateTokens(BEFORE_THE_FIRST_PAGE.map(answerTo).join('')),
      unit: 'tokens',
      aim: 'at most 16,000',
    }),
  },
];
