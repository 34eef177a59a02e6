/*
 * Turns the icon data URL of the configuration back into raw bytes with a matching content type,
 * and falls back to the built-in SVG when nothing follows `base64,` in that URL.
 */
import { getRuntimeConfig } from './runtimeConfig';

const DRAWN = `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256">
<rect width="256" height="256" rx="48" fill="#F27638"/>
<path fill="#fff" d="M34 72h86v24H90v88H64V96H34zM134 72h54a34 34 0 0 1 12 66l24 46h-29l-22-44h-13v44h-26zM160 95v23h25a11 11 0 0 0 0-23z"/>
</svg>`;

/** The application's icon: the shipped one, or its two letters. */
export function createAppIcon(): { type: string; bytes: Buffer } {
  const [, shipped] = getRuntimeConfig().iconDataUrl.split('base64,');
  if (shipped) return { type: 'image/png', bytes: Buffer.from(shipped, 'base64') };
  return { type: 'image/svg+xml', bytes: Buffer.from(DRAWN) };
}
