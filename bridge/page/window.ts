// Makes the browser's window behave like an application's.
import type { Connection } from './connection';

/** Reload, new window or tab, back and forward, history, downloads, source, saving and opening files. */
function isBrowserKey(event: KeyboardEvent): boolean {
  const key = event.key.toLowerCase();
  if (key === 'f1' || key === 'f5' || key === 'f3' || key === 'f7' || key === 'f12') return true;
  if (event.altKey && !event.ctrlKey && (key === 'arrowleft' || key === 'arrowright' || key === 'home')) return true;
  if (event.ctrlKey || event.metaKey) {
    if (event.shiftKey) return 'rntpojw'.includes(key) || key === 'delete' || key === 'i' || key === 'c' || key === 'b';
    return 'rntuhjdsogpl'.includes(key);
  }
  return false;
}

function hasTextMenu(target: EventTarget | null): boolean {
  const isField = target instanceof Element && target.closest('input, textarea, [contenteditable="true"]');
  return Boolean(isField) || Boolean(getSelection()?.toString());
}

function outsideAddress(link: string): string | undefined {
  if (!URL.canParse(link, location.href)) return;
  const url = new URL(link, location.href);
  return url.origin !== location.origin && ['http:', 'https:', 'mailto:'].includes(url.protocol) ? url.href : undefined;
}

/** Another path of our own server, as models like to write into links: it would leave nothing but an error page. */
function leavesPage(link: string): boolean {
  const url = new URL(link);
  return url.origin === location.origin && url.pathname !== location.pathname;
}

export function behaveLikeApplication(connection: Connection) {
  const openOutside = (link: string | URL | undefined) => {
    const address = outsideAddress(String(link ?? ''));
    if (address) connection.call('desktop:openOutside', [address]).catch((error) => console.error(error.message));
    return Boolean(address);
  };

  addEventListener('keydown', (event) => isBrowserKey(event) && event.preventDefault(), true);
  addEventListener('contextmenu', (event) => !hasTextMenu(event.target) && event.preventDefault());
  addEventListener('mouseup', (event) => (event.button === 3 || event.button === 4) && event.preventDefault());

  const followLink = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href);
    if (!(link instanceof HTMLAnchorElement) || event.defaultPrevented || link.hasAttribute('download')) return;
    const opensWindow =
      link.target === '_blank' || event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (openOutside(link.href) || opensWindow || leavesPage(link.href)) event.preventDefault();
  };
  addEventListener('click', followLink);
  addEventListener('auxclick', (event) => event.button === 1 && followLink(event));
  window.open = (link) => {
    openOutside(link);
    return null;
  };

  // A close is held until the back end has decided. A reload or a navigation is none: it announces itself just before.
  let isNavigation = false;
  navigation.addEventListener('navigate', () => {
    isNavigation = true;
    setTimeout(() => {
      isNavigation = false;
    });
  });
  addEventListener('beforeunload', (event) => !isNavigation && event.preventDefault());

  let resized: ReturnType<typeof setTimeout> | undefined;
  addEventListener('resize', () => {
    clearTimeout(resized);
    resized = setTimeout(() => connection.sendOneWay('desktop:resized', []), 120);
  });
}
