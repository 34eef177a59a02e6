// Finds file paths and web addresses in a text, and puts a button behind each that leads there.

/** Where a web address in a Chinese sentence ends */
export const CHINESE_STOPS = '，。；：！？、（）［］｛｝｟｠【】《》〈〉「」『』〔〕〖〗〘〙〚〛｢｣“”‘’＂＇〝〞〟＜＞';

const IN_PATH = `[^\\s<"'${CHINESE_STOPS}]`;
/** Brackets belong to a path that goes on behind them, as in "报告（终版）.docx". */
const PATH = `[A-Z]:\\\\(?:${IN_PATH}|[（【《]${IN_PATH}*[）】》](?=${IN_PATH}*[.\\\\]))+`;
const LINK = new RegExp(`${PATH}|https?://[^\\s<"')\\]${CHINESE_STOPS}]+`, 'g');

interface JumpLink {
  link: string;
  type: 'local' | 'external';
  /** Behind the last character */
  end: number;
}

export function findJumpLinks(text: string): JumpLink[] {
  return [...text.matchAll(LINK)].map((match) => ({
    link: match[0],
    type: match[0].startsWith('http') ? 'external' : 'local',
    end: match.index + match[0].length,
  }));
}

const ICON =
  '<svg class="link-jump-icon" viewBox="0 0 24 24" aria-hidden="true"><path d="M15 3h6v6M10 14 21 3M18 13v6a2 2 0 0 ' +
  '1-2 2H5a2 2 0 0 1-2-2V8a2 2 0 0 1 2-2h6"/></svg>';

function createJumpButton({ link, type }: JumpLink): HTMLElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.className = 'link-jump-btn';
  button.innerHTML = ICON;
  button.dataset.link = link;
  button.dataset.linkType = type;
  button.dataset.tip = type === 'local' ? '打开所在目录' : '在浏览器中打开';
  button.ariaLabel = button.dataset.tip;
  return button;
}

/** Inline code gets one button at most, and behind it; code blocks get none. */
export function addJumpButtons(root: DocumentFragment) {
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    if (/:[\\/]/.test(text.data) && !text.parentElement?.closest('pre, svg')) found.push(text);
  }
  for (const text of found) {
    const links = findJumpLinks(text.data);
    const code = text.parentElement?.closest('code');
    if (code) {
      const link = links.find(({ type }) => type === 'local') ?? links[0];
      if (link && code.childNodes.length === 1) code.after(createJumpButton(link));
      continue;
    }
    for (const link of links.reverse()) {
      const rest = text.splitText(link.end);
      rest.before(createJumpButton(link));
    }
  }
}
