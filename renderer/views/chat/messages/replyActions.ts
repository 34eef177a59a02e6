// What can be done with a message, and what clicks inside a rendered reply do.
import { isWebAddress } from '#common/paths';
import { extractImagePathsFromMarkdown } from './markdown';
import { loadMedia } from './media';

/** Copies the picture of a message as a picture, or else its text. Tells whether it succeeded. */
export async function copyMessage(text: string): Promise<boolean> {
  try {
    const [path] = extractImagePathsFromMarkdown(text);
    if (path && (await api.clipboard.writeImage(path)).success) return true;
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return false;
  }
}

/** What a rendered reply says, without what the page adds to it */
export function spokenText(reply: Element): string {
  const copy = new Document().importNode(reply, true); // in a document without a window nothing loads
  for (const added of copy.querySelectorAll('.code-block-header, button')) added.remove();
  for (const picture of copy.querySelectorAll('img')) picture.replaceWith(picture.alt);
  return [...copy.querySelectorAll('.prose')].map(({ textContent }) => textContent.trim()).join('\n');
}

async function copyCode(button: HTMLButtonElement) {
  const code = button.closest('.code-block-wrapper')?.querySelector('code')?.textContent;
  if (!code) return;
  try {
    await navigator.clipboard.writeText(code);
  } catch {
    return;
  }
  button.textContent = '已复制';
  button.disabled = true;
  setTimeout(() => {
    button.textContent = '复制';
    button.disabled = false;
  }, 1500);
}

function follow({ link = '', linkType }: DOMStringMap) {
  if (linkType !== 'external') void api.shell.showItemInFolder(link);
  else if (isWebAddress(link)) void api.shell.openExternal(link);
}

/** For every click in a rendered reply, with any button of the mouse: no link ever leads the window away. */
export function onReplyClick(event: MouseEvent, showImage: (address: string) => void) {
  const target = event.target as Element;
  const link = target.closest('a, area');
  if (link) event.preventDefault();
  if (event.type !== 'click') return;
  const button = target.closest<HTMLButtonElement>('button');
  if (target instanceof HTMLImageElement) showImage(target.src);
  else if (button?.dataset.action === 'copy-code') void copyCode(button);
  else if (button?.dataset.action === 'load-media') loadMedia(button);
  else if (button?.dataset.link) follow(button.dataset);
  else if (link) {
    const address = link.getAttribute('href') ?? '';
    if (isWebAddress(address)) void api.shell.openExternal(address);
  }
}
