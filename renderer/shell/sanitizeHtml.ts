import type { Config } from 'dompurify';

const ELEMENTS =
  'a abbr article aside b blockquote br caption center cite code col colgroup dd del div dl dt em figcaption figure ' +
  'footer h1 h2 h3 h4 h5 h6 header hr i ins kbd li main mark ol p pre q s samp section small span strong sub sup ' +
  'table tbody td tfoot th thead time tr u ul var wbr';

const CONFIG: Config & { RETURN_DOM: true } = {
  RETURN_DOM: true,
  ALLOWED_TAGS: ELEMENTS.split(' '),
  ALLOWED_ATTR: ['href', 'title', 'target', 'rel', 'style'],
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
};

/** In a style: what names a file, and the escapes that could hide it */
export const NAMES_FILE = /\\|(?:url|src|image|image-set)\(/i;

/** A text that loads a file from another host tells that host who reads it. */
function dropFiles({ style }: HTMLElement) {
  if (!NAMES_FILE.test(style.cssText)) return;
  for (const name of [...style]) {
    const value = style.getPropertyValue(name); // none yet for a part of a shorthand with a variable
    if (!value || NAMES_FILE.test(value)) style.removeProperty(name);
  }
}

/** HTML of the cloud, such as an agreement or an announcement, reduced to text, links, lists and tables. */
export async function sanitizeHtml(html: string): Promise<string> {
  const { default: purifier } = await import('dompurify');
  const root = purifier.sanitize(html, CONFIG);
  for (const element of root?.querySelectorAll<HTMLElement>('[style]') ?? []) dropFiles(element);
  return root?.innerHTML ?? '';
}
