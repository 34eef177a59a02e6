/*
 * Orders the results of a market search and tells which of them are installed, ignoring letter
 * case in both.
 */
import type { MarketSkill, PromptSkill } from '#common/records/promptSkill';

export type MarketOrder = 'relevance' | 'downloads' | 'stars' | 'updated';

const FIELDS = { relevance: 'score', downloads: 'downloads', stars: 'stars', updated: 'updated_at' } as const;

/** Skills whose names contain the keyword come first; the largest figure decides among them and among the rest. */
export function sortResults(results: MarketSkill[], keyword: string, order: MarketOrder): MarketSkill[] {
  const wanted = keyword.toLowerCase();
  const isNamed = (skill: MarketSkill) => Number(skill.name.toLowerCase().includes(wanted));
  // A missing figure would become NaN and spoil the comparison, so it counts as 0.
  const figure = (skill: MarketSkill) => Number(skill[FIELDS[order]]) || 0;
  // The match is 1 or 0 and decides first; figures are compared only between two equals. The given
  // array stays unchanged.
  return results.toSorted((a, b) => isNamed(b) - isNamed(a) || figure(b) - figure(a));
}

export function isInstalled({ name, slug }: MarketSkill, installed: PromptSkill[]): boolean {
  const names = new Set(installed.flatMap((skill) => [skill.name.toLowerCase(), skill.dirName.toLowerCase()]));
  return names.has(name.toLowerCase()) || names.has(slug.toLowerCase());
}
