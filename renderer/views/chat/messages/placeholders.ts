// Words in angle brackets that a reply means as text, such as "git clone <repo-url>" and "List<String>".
import { isHTMLTag } from '@vue/shared';

/** Also a fence that has no end yet */
const CODE = /(`{3,}|~{3,})[\s\S]*?(?:\1|(?![\s\S]))|(`+)[^`][\s\S]*?\2/;
const ALL_CODE = new RegExp(CODE, 'g');
const TAG = /<(\/?)([a-z][\w-]*)(?=[\s/>])/gi;

/** The names of tags that HTML doesn't know, in small letters */
export function foreignNames(markdown: string) {
  const [opened, closed] = [new Set<string>(), new Set<string>()];
  if (!markdown.includes('<')) return { opened, closed };
  for (const [, slash, tag = ''] of markdown.replace(ALL_CODE, '').matchAll(TAG)) {
    const name = tag.toLowerCase();
    if (!isHTMLTag(name)) (slash ? closed : opened).add(name);
  }
  return { opened, closed };
}

/** Makes a tag into text when nothing in this Markdown closes it. Drawings have names of their own. */
export function createTagReader(markdown: string): (tag: string) => string {
  const { opened, closed } = foreignNames(markdown);
  const isText = (name = '') => opened.has(name) && !closed.has(name);
  if (opened.has('svg') || opened.has('math')) return (tag) => tag;
  return (tag) => (isText(/^<([\w-]+)/.exec(tag)?.[1]?.toLowerCase()) ? tag.replace('<', '&lt;') : tag);
}

const SOLE_TAG = new RegExp(`${CODE.source}|(?=<)(?<=^[ \\t>]*(?:[-*+]|\\d+[.)])[ \\t]+)<[^<>\\n]+>(?=[ \\t]*$)`, 'gm');

/** A tag that is all that an entry of a list says would begin a block of HTML, and take the next lines along. */
export const readSoleTags = (markdown: string, readTag: (tag: string) => string) => markdown.replace(SOLE_TAG, readTag);
