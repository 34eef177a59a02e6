/*
 * Picks the article out of a page by scoring candidates. Surroundings are removed first, then
 * every container pattern offers elements and the highest score wins. If that score is low, the
 * pieces of the body between div tags compete as well. Without any winner the whole body is
 * returned, or the cleaned page if it has none.
 */
import { elementsOf, firstElement, pairTags, removeElements, stripTags } from './markup';

/**
 * Without a name the element is a div.
 */
interface Container {
  name?: string;
  accepts?: (tag: string) => boolean;
  closing?: string;
}

/**
 * The word may stand anywhere in the quoted value, so "content" also finds "main-contents". The
 * lookbehind keeps out attributes such as data-class.
 */
const classContains = (word: string, rest = ''): Container => {
  const pattern = new RegExp(`(?<![\\w-])class\\s*=\\s*(?:"[^"]*${word}[^"]*"|'[^']*${word}[^']*')${rest}`, 'i');
  return { accepts: (tag) => pattern.test(tag) };
};
/**
 * The value is the source of a pattern and brings its own quotes.
 */
const idMatches = (value: string): Container => {
  const pattern = new RegExp(`(?<![\\w-])id\\s*=\\s*${value}`, 'i');
  return { accepts: (tag) => pattern.test(tag) };
};

/** Where publishing systems put an article; of equal candidates the one of the earlier row wins. */
const CONTAINERS: Container[] = [
  classContains('rich_media_content'),
  idMatches(`["']js_content["']`),
  { ...classContains('tys-main-zt-show', '.?>$'), closing: '</div>(?=\\s*</div>\\s*</div>)' },
  ...['tys-main-zt-show', 'tys-main', 'TRS_Editor', 'TRS_UEDITOR', 'ucontent'].map((word) => classContains(word)),
  ...['article-content', 'news-content', 'detail-content', 'content-text'].map((word) => classContains(word)),
  ...['pages_content', 'zwgk_content', 'content_detail', 'text_content'].map((word) => classContains(word)),
  ...['main-content', 'main_content', 'view-content', 'info-content'].map((word) => classContains(word)),
  ...['Zoom', 'content', 'article'].map((word) => idMatches(`["']?${word}`)),
  ...['content', 'article'].map((word) => idMatches(`(?:"[^"]*${word}|'[^']*${word})`)),
  { name: 'article' },
  { name: 'main' },
  classContains('content'),
];

const MIN_LENGTH = 200;
const SURE_SCORE = 500;

/** What an article's text counts: its length, with Chinese characters three times. */
function scoreOf(markup: string): number {
  const text = stripTags(markup).trim();
  // A text of 300 characters with 250 Chinese ones scores 300 + 500 = 800; one of exactly 200
  // characters scores 0.
  return text.length > MIN_LENGTH ? text.length + 2 * (text.match(/[\u4e00-\u9fa5]/g)?.length ?? 0) : 0;
}

/** The part of a page that holds its article, without menus, scripts and other surroundings. */
export function extractMainContent(page: string): string {
  const cleaned = removeElements(page, ['script', 'style', 'nav', 'header', 'footer', 'aside']);

  // Paired once for all rows. Rows for other elements get the same map, but no such tag starts
  // where a div does, so they end at their first closing tag.
  const divs = pairTags(cleaned, 'div');
  let best = { content: '', score: 0 };
  const scores = new Map<string, number>(); // most containers are found by several patterns
  for (const { name = 'div', ...wanted } of CONTAINERS) {
    const pairs = wanted.closing ? undefined : divs;
    for (const { content, start, end } of elementsOf(cleaned, name, { ...wanted, pairs })) {
      // Needs both ends, as a row with its own closing pattern can end the same div elsewhere.
      const key = `${start}-${end}`;
      const score = scores.get(key) ?? scoreOf(content);
      scores.set(key, score);
      if (score > best.score) best = { content, score };
    }
  }

  const body = firstElement(cleaned, 'body');
  if (best.score < SURE_SCORE && body) {
    // Each piece runs from one opening div tag to the next, whatever is nested.
    for (const content of body.content.split(/<div(?=[\s/>])[^>]*>/i)) {
      const isDense = (content.match(/<p(?=[\s/>])/gi)?.length ?? 0) >= 2;
      // Here Chinese characters count once and there is no minimum length, but at least two
      // paragraphs are required.
      const score = isDense ? stripTags(content).length : 0;
      if (score > best.score) best = { content, score };
    }
  }
  return best.content || body?.content || cleaned;
}
