// Draws a reply that may still grow. Blocks that are complete are never touched again.
import { colourCode } from './codeBlocks';
import { definitionsIn, splitBlocks } from './markdown';
import { renderMarkdown } from './renderMarkdown';
import { drawLater } from './slices';

/** How long a change may draw at once; what is left follows in slices, from the end to the beginning. */
const AT_ONCE_MS = 8;

interface Block {
  markdown: string;
  /** None while it is not drawn. */
  nodes?: ChildNode[];
  /** Its code waits for its colours, because it still grew when it was drawn. */
  isPlain?: boolean;
}

/** Changes nodes into others of the same kind, so that pictures in them stay loaded and selected text selected. */
function morph(from: Node, to: Node): boolean {
  if (from instanceof Text && to instanceof Text) {
    if (from.data !== to.data) from.data = to.data;
    return true;
  }
  if (!(from instanceof Element && to instanceof Element) || from.nodeName !== to.nodeName) return false;
  for (const name of from.getAttributeNames()) if (!to.hasAttribute(name)) from.removeAttribute(name);
  for (const name of to.getAttributeNames()) {
    const value = to.getAttribute(name) ?? '';
    if (from.getAttribute(name) !== value) from.setAttribute(name, value);
  }
  morphList([...from.childNodes], [...to.childNodes], (node) => from.append(node));
  return true;
}

/** The nodes that stand in the page afterwards */
function morphList(from: ChildNode[], to: ChildNode[], add: (node: ChildNode) => void): ChildNode[] {
  const same = from.findIndex((node, index) => !to[index] || !morph(node, to[index]));
  const kept = same < 0 ? from : from.slice(0, same);
  for (const node of from.slice(kept.length)) node.remove();
  const added = to.slice(kept.length);
  added.forEach(add);
  return [...kept, ...added];
}

export function createReplyView(root: HTMLElement) {
  let parts: string[] = [];
  const blocks: Block[] = [];

  function firstNodeAfter(index: number): ChildNode | null {
    for (const { nodes } of blocks.slice(index + 1)) if (nodes?.[0]) return nodes[0];
    return null;
  }

  function draw(index: number, isGrowing: boolean, earlier: ChildNode[] = []) {
    const block = blocks[index] as Block;
    const next = firstNodeAfter(index);
    const drawn = [...renderMarkdown(block.markdown).childNodes];
    block.nodes = morphList(earlier, drawn, (node) => root.insertBefore(node, next));
    if (isGrowing) block.isPlain = true;
    else colour(block);
  }

  function colour(block: Block) {
    block.isPlain = false;
    for (const node of block.nodes ?? []) if (node instanceof Element) colourCode(node);
  }

  function* drawRest() {
    for (;;) {
      const index = blocks.findLastIndex(({ nodes }) => !nodes);
      if (index < 0 || !root.isConnected) return;
      draw(index, false);
      yield;
    }
  }

  return (text: string, isGrowing: boolean) => {
    parts = splitBlocks(text, parts);
    const definitions = definitionsIn(parts);
    const wanted = parts.map((part) => (definitions && part.includes('[') ? `${definitions}\n\n${part}` : part));
    let same = 0;
    while (same < wanted.length && blocks[same]?.markdown === wanted[same]) same++;
    const [changed, ...gone] = blocks.splice(same);
    for (const { nodes = [] } of gone) for (const node of nodes) node.remove();
    for (const markdown of wanted.slice(same)) blocks.push({ markdown });

    const until = performance.now() + AT_ONCE_MS;
    let index = blocks.length - 1;
    for (; index >= same && (index === blocks.length - 1 || performance.now() < until); index--) {
      draw(index, isGrowing && index === blocks.length - 1, index === same ? changed?.nodes : undefined);
    }
    if (index >= same) {
      for (const node of changed?.nodes ?? []) node.remove();
      drawLater(drawRest());
    }
    for (const [position, block] of blocks.entries()) {
      if (block.isPlain && !(isGrowing && position === blocks.length - 1)) colour(block);
    }
  };
}
