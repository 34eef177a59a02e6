import purifier, { type Config } from 'dompurify';
import { createCodeBlock } from './codeBlocks';
import { addJumpButtons } from './jumpLinks';
import { toHtml } from './markdown';
import { holdBackMedia } from './media';

/** A reply is not to be trusted: nothing in it runs, lies over the page, or looks and works like a part of it. */
const CONFIG: Config & { RETURN_DOM_FRAGMENT: true } = {
  RETURN_DOM_FRAGMENT: true,
  ALLOW_DATA_ATTR: false,
  FORBID_TAGS: 'style form fieldset label dialog button select textarea datalist template slot map marquee track'.split(
    ' ',
  ),
  FORBID_ATTR: (
    'style id class name for autoplay popover popovertarget popovertargetaction command commandfor tabindex slot ' +
    'usemap background bgcolor srcset poster xlink:href'
  ).split(' '),
  ADD_URI_SAFE_ATTR: ['src'],
  ALLOWED_URI_REGEXP: /^(?:(?:https?|data|local-file):|[^a-z]|[a-z+.-]+(?:[^a-z+.\-:]|$))/i,
};

/** Table cells up to this length are never wrapped. */
const SHORT_CELL = 8;

const ADDRESS = /^(?:https?|data|local-file):/i;

/** One message text, or a block of it, as elements for a `prose` box. */
export function renderMarkdown(markdown: string, replyKey: string): DocumentFragment {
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
    input.ariaLabel = input.checked ? '已完成' : '未完成';
  }
  holdBackMedia(root, replyKey);
  for (const cell of root.querySelectorAll('td')) {
    if (cell.textContent.length > SHORT_CELL) cell.className = 'long';
  }
  addJumpButtons(root);
  for (const block of root.querySelectorAll('pre')) {
    block.replaceWith(createCodeBlock(block.lang, block.textContent));
  }
  return root;
}
