// What a page says in passing: such texts go again within seconds, and a busy machine may look only then.
import type { Page } from 'playwright-core';

/** Longer texts are no notices. */
const LONGEST = 300;

declare global {
  interface Window {
    /** Each short text that has come up, oldest first */
    notices: string[];
  }
}

function keepTexts(longest: number) {
  if (window.notices) return; // this page keeps them already
  window.notices = [];
  const keep = ({ textContent }: Node) => {
    const text = textContent?.trim();
    if (text && text.length <= longest) window.notices.push(text);
  };
  const observer = new MutationObserver((changes) => {
    for (const { type, target, addedNodes } of changes) (type === 'childList' ? addedNodes : [target]).forEach(keep);
  });
  observer.observe(document, { subtree: true, childList: true, characterData: true });
}

/** Has the page keep its notices, also after it was loaded anew. */
export async function keepNotices(page: Page) {
  await page.addInitScript(keepTexts, LONGEST);
  await page.evaluate(keepTexts, LONGEST);
}

/** Waits until the page has said this since the last notice that was waited for, whether or not it still stands there. */
export async function noticed(page: Page, notice: string | RegExp): Promise<string> {
  const wanted = typeof notice === 'string' ? { text: notice } : { source: notice.source, flags: notice.flags };
  const found = await page.waitForFunction(
    ({ text = '', source, flags }) => {
      const isWanted = (said: string) => (source ? new RegExp(source, flags).test(said) : said.includes(text));
      const place = window.notices.findIndex(isWanted);
      return place >= 0 && window.notices.splice(0, place + 1).pop();
    },
    wanted as { text?: string; source?: string; flags?: string },
  );
  return (await found.jsonValue()) as string;
}
