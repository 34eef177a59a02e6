import purifier, { type Config } from 'dompurify';
import { localFileUrl, toServerUrl } from '#common/localFile';
import { createCodeBlock } from './codeBlocks';
import { addJumpButtons } from './jumpLinks';
import { toHtml } from './markdown';

/** A reply is not to be trusted: nothing in it runs, lies over the page, or looks and works like a part of it. */
const CONFIG: Config & { RETURN_DOM_FRAGMENT: true } = {
  RETURN_DOM_FRAGMENT: true,
  ALLOW_DATA_ATTR: false,
  FORBID_TAGS: 'style form fieldset label dialog button select textarea datalist template slot map marquee'.split(' '),
  FORBID_ATTR: (
    'style id class name for autoplay popover popovertarget popovertargetaction command commandfor tabindex slot ' +
    'usemap background bgcolor'
  ).split(' '),
  ADD_URI_SAFE_ATTR: ['src'],
  ALLOWED_URI_REGEXP: /^(?:(?:https?|data|local-file):|[^a-z]|[a-z+.-]+(?:[^a-z+.\-:]|$))/i,
};

/** Table cells up to this length are never wrapped. */
const SHORT_CELL = 8;

const ADDRESS = /^(?:https?|data|local-file):/i;
const DRIVE_PICTURE = /^[a-z]:[\\/].+\.(?:png|jpe?g|gif|webp|bmp|svg)$/i;

function decode(address: string): string {
  try {
    return decodeURI(address);
  } catch {
    return address;
  }
}

/** A picture on a drive of this machine, or a stored one, comes from our own server. */
function pictureAddress(address: string): string {
  const path = decode(address).replaceAll('%5C', '\\');
  return toServerUrl(DRIVE_PICTURE.test(path) ? localFileUrl({ p: path.replaceAll('\\', '/') }) : address);
}

/** One message text, or a block of it, as elements for a `prose` box. */
export function renderMarkdown(markdown: string): DocumentFragment {
  const html = toHtml(markdown);
  if (typeof html !== 'string') {
    const root = document.createDocumentFragment();
    root.append(createCodeBlock(html.language, html.code));
    return root;
  }
  const root = purifier.sanitize(html, CONFIG) as DocumentFragment;
  for (const link of root.querySelectorAll('[href]')) {
    if (!ADDRESS.test(link.getAttribute('href')?.replace(/\s/g, '') ?? '')) link.removeAttribute('href');
  }
  for (const input of root.querySelectorAll('input')) {
    if (input.type !== 'checkbox') input.remove();
    input.disabled = true;
    input.className = 'ui-check';
  }
  for (const shown of root.querySelectorAll('[src]')) {
    shown.setAttribute('src', pictureAddress(shown.getAttribute('src') ?? ''));
  }
  for (const cell of root.querySelectorAll('td')) {
    if (cell.textContent.length > SHORT_CELL) cell.className = 'long';
  }
  addJumpButtons(root);
  for (const block of root.querySelectorAll('pre')) {
    block.replaceWith(createCodeBlock(block.lang, block.textContent));
  }
  return root;
}
