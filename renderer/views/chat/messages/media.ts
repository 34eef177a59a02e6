// Pictures, videos and sounds of a reply. Whatever an agent reads can dictate its reply, and an address can carry text
// away: so only what lies in the reply or on this machine loads by itself, and all else when the user asks for it.
import { localFileUrl, toServerUrl } from '#common/localFile';
import { NAMES_FILE } from '#shell/sanitizeHtml';

const DRIVE_PICTURE = /^[a-z]:[\\/].+\.(?:png|jpe?g|gif|webp|bmp|svg)$/i;
const NETWORK_SHARE = /^[\\/]{2}([^\\/]*)/;

const NAMES = { img: '图片', video: '视频', audio: '音频' };
type Kind = keyof typeof NAMES;

/** They stay loaded when their block is drawn again. */
const askedFor = new Set<string>();

function decode(address: string): string {
  try {
    return decodeURI(address);
  } catch {
    return address;
  }
}

/**
 * What an element can load, and the host that would hear of it: none for the reply's own data and for stored files.
 * A file may have changed since another reply showed it, and the browser keeps what it has loaded from an address.
 */
function locate(written: string, replyKey: string): { address: string; host?: string } {
  if (/^data:/i.test(written)) return { address: written };
  const path = decode(written).replaceAll('%5C', '\\');
  const named = DRIVE_PICTURE.test(path) ? localFileUrl({ p: path.replaceAll('\\', '/') }) : written;
  const address = toServerUrl(named);
  if (!address || !URL.canParse(address, location.href)) return { address: '' };
  const { host, searchParams } = new URL(address, location.href);
  if (address !== named) {
    const shares = [...searchParams.values()].map((value) => NETWORK_SHARE.exec(value));
    return { address: `${address}&v=${replyKey}`, host: shares.find(Boolean)?.[1] };
  }
  const relayed = (host === location.host && searchParams.get('url')) || '';
  return { address, host: URL.canParse(relayed) ? new URL(relayed).host : host };
}

function createMedia(kind: Kind, address: string, name = ''): HTMLElement {
  const media = document.createElement(kind);
  media.src = address;
  if (media instanceof HTMLImageElement) media.alt = name;
  else media.controls = true;
  return media;
}

function createLoadButton(kind: Kind, address: string, host: string, name: string): HTMLElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.className = 'load-media';
  button.textContent = `加载${NAMES[kind]} · ${host}`;
  Object.assign(button.dataset, { action: 'load-media', kind, address, name, tip: address.slice(0, 300) });
  return button;
}

export function loadMedia(button: HTMLElement): void {
  const { kind, address = '', name } = button.dataset;
  askedFor.add(address);
  button.replaceWith(createMedia(kind as Kind, address, name));
}

/** For a reply whose elements do not yet belong to the page, and so have loaded nothing. */
export function holdBackMedia(root: DocumentFragment, replyKey: string): void {
  for (const element of root.querySelectorAll('svg, svg *')) {
    for (const { name, value } of [...element.attributes]) if (NAMES_FILE.test(value)) element.removeAttribute(name);
  }
  // A stored file may be a playlist, under any name, and a player that looks into it asks for the addresses it lists.
  for (const player of root.querySelectorAll('video, audio')) {
    player.setAttribute('preload', 'none');
    player.setAttribute('controls', '');
  }
  for (const element of root.querySelectorAll('[src], :not(a)[href]')) {
    const attribute = element instanceof SVGElement ? 'href' : 'src';
    const { address, host } = locate(element.getAttribute(attribute)?.trim() ?? '', replyKey);
    element.removeAttribute('src');
    element.removeAttribute('href');
    if (host === undefined || askedFor.has(address)) {
      if (address) element.setAttribute(attribute, address);
      continue;
    }
    const player = element.closest('video, audio');
    const kind = (player?.localName ?? 'img') as Kind;
    const button = createLoadButton(kind, address, host, element.getAttribute('alt') ?? '');
    if (element instanceof SVGElement) element.closest('svg')?.after(button);
    else (player ?? element).replaceWith(button);
  }
}
