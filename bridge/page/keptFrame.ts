// The frame as the last start first drew it. The next start shows it while the scripts that draw it are still loading.
const KEY = 'kept_frame';
/** A window that is hidden paints nothing. */
const PAINTS_WITHIN_MS = 100;

const root = () => document.getElementById('app') as HTMLElement;

/** Markup fits only the styles that it was built with. With hot reload there are none before the scripts. */
const currentStyles = () => document.querySelector('link[rel=stylesheet]')?.getAttribute('href');

export function keepFrame() {
  const { iconDataUrl } = runtimeConfig;
  const markup = iconDataUrl ? root().innerHTML.replaceAll(iconDataUrl, '/icon.png') : root().innerHTML;
  try {
    localStorage.setItem(KEY, `${currentStyles()}\n${markup}`);
  } catch {
    forgetFrame(); // the storage is full
  }
}

export function forgetFrame() {
  localStorage.removeItem(KEY);
}

/** To be called from the head of the page. */
export function showKeptFrame() {
  const kept = localStorage.getItem(KEY);
  const show = () => {
    const heading = `${currentStyles()}\n`;
    if (kept?.startsWith(heading)) root().innerHTML = kept.slice(heading.length);
  };
  document.addEventListener('readystatechange', show, { once: true }); // the body stands, and no module has run yet
}

/** Lets the browser paint a kept frame, which it would not do between two scripts. */
export async function letKeptFramePaint() {
  if (!root().hasChildNodes()) return;
  await new Promise((painted) => {
    requestAnimationFrame(() => setTimeout(painted));
    setTimeout(painted, PAINTS_WITHIN_MS);
  });
}
