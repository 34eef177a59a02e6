import { decode } from 'html-entities';
import { extractMainContent } from './mainContent';
import { findTags, firstElement, quotedValues } from './markup';

interface ParsedPage {
  title: string;
  /** The content of each meta tag by its name or property in lower case. */
  metas: Map<string, string>;
  content: string;
}

export interface PageMetadata {
  title: string;
  date: string;
  description: string;
  author: string;
}

/** A title without the name of a government's or an authority's site, which stands behind the first separator. */
function withoutSiteName(title: string): string {
  const lastLine = title.lastIndexOf('\n') + 1;
  const separator = title.slice(lastLine).search(/[-_|]/);
  if (separator < 0 || !/政府|门户|网站|委员会/.test(title.slice(lastLine + separator))) return title;
  return title.slice(0, lastLine + separator).trim();
}

export function parseHTML(page: string): ParsedPage {
  const metas = new Map<string, string>();
  for (const tag of findTags(page, 'meta')) {
    const [name] = quotedValues(tag, 'name|property');
    const [content] = quotedValues(tag, 'content');
    if (name && content) metas.set(name.toLowerCase(), decode(content));
  }
  const title = decode(firstElement(page, 'title')?.content.trim());
  return { title: withoutSiteName(title), metas, content: extractMainContent(page) };
}

const DATE = '(\\d{4}[-/年]\\d{1,2}[-/月]\\d{1,2}日?)';
const DATE_PATTERNS = [
  new RegExp(`发布[时日]间[：:]\\s*${DATE}`),
  new RegExp(`日期[：:]\\s*${DATE}`),
  new RegExp(`${DATE}\\s*(?:发布|来源)`),
  /时间[：:]\s*(\d{4}[-/]\d{1,2}[-/]\d{1,2})/,
];

function dateInText(content: string): string | undefined {
  for (const pattern of DATE_PATTERNS) {
    const date = pattern.exec(content)?.[1];
    if (date) return date.replace(/[年月]/g, '-').replace('日', '');
  }
  return undefined;
}

function dateInAddress(address: string): string | undefined {
  const month = /(\d{4})(\d{2})[/_]/.exec(address);
  const day = /(\d{4})[-/](\d{2})[-/](\d{2})/.exec(address);
  return (month ?? day)?.slice(1).join('-');
}

function authorInText(content: string): string | undefined {
  const named = /来源[：:]\s*([^\s<]+)/.exec(content) ?? /发布(?:单位|机构)[：:]\s*([^\s<]+)/.exec(content);
  return decode(named?.[1]).trim();
}

/** What a page says about itself, in its meta tags or else in its text and address; empty where it says nothing. */
export function extractMetadata({ title, metas, content }: ParsedPage, address: string): PageMetadata {
  const meta = (...names: string[]) => names.map((name) => metas.get(name)).find(Boolean);
  return {
    title: title || meta('og:title') || '',
    date:
      meta('article:published_time', 'og:published_time', 'pubdate', 'publishdate', 'date') ||
      dateInText(content) ||
      dateInAddress(address) ||
      '',
    description: meta('description', 'og:description', 'twitter:description') || '',
    author: meta('author', 'article:author') || authorInText(content) || '',
  };
}
