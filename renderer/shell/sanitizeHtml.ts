import type { Config } from 'dompurify';

const ELEMENTS =
  'a abbr article aside b blockquote br caption center cite code col colgroup dd del div dl dt em figcaption figure ' +
  'footer h1 h2 h3 h4 h5 h6 header hr i ins kbd li main mark ol p pre q s samp section small span strong sub sup ' +
  'table tbody td tfoot th thead time tr u ul var wbr';

const CONFIG: Config = {
  ALLOWED_TAGS: ELEMENTS.split(' '),
  ALLOWED_ATTR: ['href', 'title', 'target', 'rel', 'style'],
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
};

/** HTML of the cloud, such as an agreement or an announcement, reduced to text, links, lists and tables. */
export async function sanitizeHtml(html: string): Promise<string> {
  const { default: purifier } = await import('dompurify');
  return purifier.sanitize(html, CONFIG);
}
