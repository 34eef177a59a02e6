import { replaceTags } from './markup.js';

/** The elements whose closing tags pages may leave out, each with those that it ends when it begins. */
const ENDED_BY: Record<string, string[]> = {
  p: ['p'],
  li: ['li'],
  tr: ['tr'],
  td: ['td', 'th'],
  th: ['td', 'th'],
};
const CONTAINERS = ['ul', 'ol', 'table'];

const closingTags = (names: string[]) => names.reduceRight((tags, name) => `${tags}</${name}>`, '');

/** Writes the closing tags of paragraphs, list items and table cells that a page leaves out; others stay as they are. */
export function closeOmitted(markup: string): string {
  const containers: string[][] = [[]]; // for each open list or table what is open in it
  const names = [...Object.keys(ENDED_BY), ...CONTAINERS].join('|');
  const closed = replaceTags(markup, `/?(?:${names})`, (tag, written) => {
    const isClosing = written.startsWith('/');
    const name = written.slice(isClosing ? 1 : 0).toLowerCase();
    const open = containers[containers.length - 1] as string[];
    if (CONTAINERS.includes(name)) {
      if (!isClosing) containers.push([]);
      else if (containers.length > 1) return closingTags(containers.pop() as string[]) + tag;
      return tag;
    }
    if (isClosing) {
      const index = open.lastIndexOf(name);
      return index < 0 ? tag : closingTags(open.splice(index).slice(1)) + tag;
    }
    const index = open.findIndex((other) => ENDED_BY[name]?.includes(other));
    const ended = index < 0 ? [] : open.splice(index);
    open.push(name);
    return closingTags(ended) + tag;
  });
  return closed + containers.reverse().map(closingTags).join('');
}
