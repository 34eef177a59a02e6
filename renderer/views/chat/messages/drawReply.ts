// Draws a reply that may still grow. Blocks that are complete are never touched again.
import { FAILED_REPLY, REPLACED_REPLY, STOPPED_REPLY } from '#common/records/conversation';
import { colourCode } from './codeBlocks';
import { drawLater } from './drawLater';
import { createContext, splitBlocks } from './markdown';
import { renderMarkdown } from './renderMarkdown';

/** How long a change may draw at once; what is left follows in slices, from the end to the beginning. */
const AT_ONCE_MS = 8;

/** From this length on, sections out of sight are not laid out. Short replies are only as wide as their widest block. */
const LONG = 10_000;

/** Blocks of a section. The browser looks at each section with every frame, so there must not be many. */
const SECTION = 40;

interface Block {
  markdown: string;
  /** None while it is not drawn. */
  element?: HTMLElement;
  /** It ends with the caret, and its code waits for the colours. */
  isGrowing?: boolean;
}

/** Only from the first difference on: what is selected before it stays selected. */
function morphText(from: Text, wanted: string) {
  const { data } = from;
  if (data === wanted) return;
  let same = 0;
  while (same < data.length && data[same] === wanted[same]) same++;
  from.replaceData(same, data.length - same, wanted.slice(same));
}

/** Makes a node into another of the same kind, so that pictures in it stay loaded and selected text selected. */
function morph(from: Node, to: Node) {
  if (from instanceof Text) {
    morphText(from, (to as Text).data);
  } else if (from instanceof Element) {
    const wanted = to as Element;
    for (const name of from.getAttributeNames()) if (!wanted.hasAttribute(name)) from.removeAttribute(name);
    for (const { name, value } of wanted.attributes) {
      if (from.getAttribute(name) !== value) from.setAttribute(name, value);
    }
    morphChildren(from, wanted);
  }
}

function morphChildren(from: ParentNode & Node, to: Node) {
  const wanted = [...to.childNodes];
  for (const [index, child] of wanted.entries()) {
    const present = from.childNodes[index];
    if (present?.nodeName === child.nodeName) morph(present, child);
    else if (present) present.replaceWith(child);
    else from.append(child);
  }
  while (from.childNodes.length > wanted.length) from.lastChild?.remove();
}

/** What begins a new part keeps more distance. */
const HEADINGS = ':scope > :is(h1, h2, h3, h4, h5, h6, hr)';

const [STOPPED, REPLACED, FAILED] = [STOPPED_REPLY, REPLACED_REPLY, FAILED_REPLY].map((mark) =>
  mark.replace(/[[\]]/g, '\\$&'),
);
/** How a turn ended before its end: a block of its own, whatever code or fold the text above it leaves open */
const CLOSING = new RegExp(`(?:^|\n\n)(?:${STOPPED}|${REPLACED}|${FAILED}(?:.|\n(?!\n))*)\n*$`);

function classOf(element: Element, markdown: string): string {
  const [closing] = CLOSING.exec(markdown) ?? [];
  if (closing === markdown) return closing.includes(FAILED_REPLY) ? 'prose failed' : 'prose stopped';
  if (element.querySelector(':scope > :is(ul, ol):only-child')) return 'prose listed';
  return element.querySelector(HEADINGS) ? 'prose headed' : 'prose';
}

/** The element that holds the last words; none in code. */
function endOf(element: Element): Element | undefined {
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  let end: Element | undefined;
  while (texts.nextNode()) {
    const { data, parentElement } = texts.currentNode as Text;
    if (parentElement && data.trim()) end = parentElement;
  }
  return end?.closest('pre, button, summary') ? undefined : end;
}

export function createReplyDrawing(root: HTMLElement, replyKey: string) {
  let parts: string[] = [];
  const blocks: Block[] = [];
  const inContext = createContext();

  function sectionOf(index: number): Element {
    const place = Math.floor(index / SECTION);
    while (root.children.length <= place) root.append(document.createElement('section'));
    return root.children[place] as Element;
  }

  /** Each block is a box of its own, so that a new one costs the others nothing. */
  function draw(index: number, isGrowing: boolean, earlier?: HTMLElement) {
    const block = blocks[index] as Block;
    const element = earlier ?? document.createElement('div');
    morphChildren(element, renderMarkdown(block.markdown, replyKey));
    element.className = classOf(element, block.markdown);
    if (!earlier) {
      const section = sectionOf(index);
      const next = blocks.slice(index + 1).find((each) => each.element)?.element;
      section.insertBefore(element, next?.parentElement === section ? next : null);
    }
    block.element = element;
    block.isGrowing = isGrowing;
    if (isGrowing) endOf(element)?.classList.add('caret');
    else colourCode(element);
  }

  function complete(block: Block) {
    block.isGrowing = false;
    (block.element?.querySelector('.caret') ?? block.element)?.classList.remove('caret'); // bare text has it on the block
    if (block.element) colourCode(block.element);
  }

  function* drawRest() {
    for (;;) {
      const index = blocks.findLastIndex(({ element }) => !element);
      if (index < 0 || !root.isConnected) return;
      draw(index, false);
      yield;
    }
  }

  function show(text: string, isGrowing: boolean) {
    root.classList.toggle('long', text.length > LONG);
    const closing = isGrowing ? undefined : CLOSING.exec(text);
    parts = splitBlocks(text.slice(0, closing?.index), parts);
    const wanted = inContext(parts, isGrowing);
    if (closing) wanted.push(closing[0]);
    let same = 0;
    while (same < wanted.length && blocks[same]?.markdown === wanted[same]) same++;
    const [changed, ...gone] = blocks.splice(same);
    for (const { element } of gone) element?.remove();
    while (root.children.length > Math.ceil(wanted.length / SECTION)) root.lastElementChild?.remove();
    blocks.push(...wanted.slice(same).map((markdown) => ({ markdown })));

    const last = blocks.length - 1;
    const until = performance.now() + AT_ONCE_MS;
    let index = last;
    for (; index >= same && (index === last || performance.now() < until); index--) {
      draw(index, isGrowing && index === last, index === same ? changed?.element : undefined);
    }
    const isChangedDrawn = index < same && same <= last;
    if (!isChangedDrawn) changed?.element?.remove();
    if (index >= same) drawLater(drawRest());
    for (const block of isGrowing ? blocks.slice(0, -1) : blocks) if (block.isGrowing) complete(block);
  }

  let restsUntil = 0;
  let timer: ReturnType<typeof setTimeout>;

  /** A block that takes long to draw, such as an endless table, grows in larger steps and leaves time for the user. */
  return function update(text: string, isGrowing: boolean) {
    clearTimeout(timer);
    const started = performance.now();
    if (isGrowing && started < restsUntil) {
      timer = setTimeout(update, restsUntil - started, text, isGrowing);
      return;
    }
    show(text, isGrowing);
    const ended = performance.now();
    const duration = ended - started;
    restsUntil = duration > 2 * AT_ONCE_MS ? ended + 2 * duration : 0;
  };
}
