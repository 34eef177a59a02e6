import { HERO_CARDS, TOOL_CARDS } from './cards';

/** A search looks through all cards, whatever the tab. */
export function findCards(search: string, tab: string) {
  const query = search.trim().toLowerCase();
  if (!query) return TOOL_CARDS.filter(({ category }) => tab === 'recommend' || category === tab);
  const matches = (text = '') => text.toLowerCase().includes(query);
  return [...HERO_CARDS, ...TOOL_CARDS].filter(({ label, desc }) => matches(label) || matches(desc));
}
