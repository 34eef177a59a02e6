/*
 * Turns format words into the keys of the canvas table and reads a project folder's name back into
 * its parts. Reading tries the full form first, then a known key at the end, and at last keeps the
 * name with an unknown format.
 */
import { CANVAS_FORMATS } from '../shared/canvasFormats';

export interface NameParts {
  name: string;
  format: string;
  formatName: string;
  date: string;
  dateFormatted: string;
}

/**
 * Keys are in lower case, because words are lowered before the lookup.
 */
const FORMAT_ALIASES = new Map([
  ['xhs', 'xiaohongshu'],
  ['wechat_moment', 'moments'],
  ['wechat-moment', 'moments'],
]);

export function normalizeFormat(text: string): string {
  const word = text.trim().toLowerCase();
  return FORMAT_ALIASES.get(word) ?? word;
}

/** Takes the name of a project folder, `<name>_<format>_<YYYYMMDD>`, apart as far as it keeps to that form. */
export function parseProjectName(dirName: string): NameParts {
  // Any eight digits at the end count as a date: "_20260301" gives "2026-03-01".
  const digits = /_(\d{8})$/.exec(dirName)?.[1];
  const dates = {
    date: digits ?? 'unknown',
    dateFormatted: digits ? `${digits.slice(0, 4)}-${digits.slice(4, 6)}-${digits.slice(6)}` : 'Unknown date',
  };

  // The name takes as much as it can, so the format is what follows the last underscore before the
  // date: "my_banner_ppt169_20260301" gives "my_banner" and "ppt169".
  const [, name = '', word = ''] = /^(.+)_([a-z\d_-]+)_\d{8}$/is.exec(dirName) ?? [];
  const canvas = CANVAS_FORMATS.get(normalizeFormat(word));
  if (canvas) return { name, format: normalizeFormat(word), formatName: canvas.name, ...dates };

  // Reached by names without a date, such as "Deck_PPT169", and by those whose last word is no
  // known format. Only the keys themselves are tried here, not their aliases.
  const longestFirst = [...CANVAS_FORMATS].sort(([a], [b]) => b.length - a.length);
  for (const [key, { name: formatName }] of longestFirst) {
    const ending = new RegExp(`_${key}(_\\d{8})?$`, 'i').exec(dirName);
    if (ending) return { name: dirName.slice(0, ending.index), format: key, formatName, ...dates };
  }
  return { name: dirName.replace(/_\d{8}$/, ''), format: 'unknown', formatName: 'Unknown format', ...dates };
}
