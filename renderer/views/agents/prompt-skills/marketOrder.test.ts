/*
 * Checks how sortResults weighs the keyword against the figures, and which names isInstalled
 * accepts.
 */
import { expect, test } from 'vitest';
import type { MarketSkill } from '#common/records/promptSkill';
import { isInstalled, type MarketOrder, sortResults } from './marketOrder';

const skill = (name: string, figures: Partial<MarketSkill> = {}): MarketSkill => ({
  name,
  description: '',
  slug: '',
  url: '',
  source: 'skillhub',
  ...figures,
});
/**
 * A figure left out counts as 0, so Scanner without a score comes after Notes.
 */
const found = [
  skill('Notes', { score: 9, downloads: 1 }),
  skill('PDF tools', { score: 1, downloads: 5, updated_at: 2 }),
  skill('Scanner', { downloads: 7 }),
  skill('read pdf', { score: 2, stars: 1, updated_at: 1 }),
];

// Every name contains the empty keyword, so in the third row the stars alone decide and ties keep
// the order of found. In the last row the space counts: "read pdf" does not contain "pdf " and
// loses its lead.
test.each<[MarketOrder, string, string[]]>([
  ['relevance', 'pdf', ['read pdf', 'PDF tools', 'Notes', 'Scanner']],
  ['downloads', 'pdf', ['PDF tools', 'read pdf', 'Scanner', 'Notes']],
  ['stars', '', ['read pdf', 'Notes', 'PDF tools', 'Scanner']],
  ['updated', 'PDF ', ['PDF tools', 'read pdf', 'Notes', 'Scanner']],
])('by %s with "%s" in the field', (order, keyword, names) => {
  expect(sortResults(found, keyword, order).map(({ name }) => name)).toEqual(names);
});

test('counts as installed by its name or its slug, in any letter case', () => {
  const installed = [{ id: '1', name: '周报', dirName: 'Weekly-Report', description: '', enabled: true }];
  // Here the slug matches the folder name; the name alone differs from it by the hyphen.
  expect(isInstalled(skill('Weekly report', { slug: 'weekly-report' }), installed)).toBe(true);
  expect(isInstalled(skill('周报'), installed)).toBe(true);
  expect(isInstalled(skill('Weekly report'), installed)).toBe(false);
});
