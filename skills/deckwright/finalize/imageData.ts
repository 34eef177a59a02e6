import { decode } from 'html-entities';
import { hasSignature } from '../shared/imageHeader';
import type { Edit } from './edits';
import { readPicture } from './picture';
import { attributesOf, tagsOf } from './svg';

/** The media type by the file's first bytes, else by the extension under which the page names it. */
function getMimeType(name: string, bytes: Buffer): string {
  if (hasSignature(bytes, '\x89P')) return 'image/png';
  if (hasSignature(bytes, '\xff\xd8')) return 'image/jpeg';
  if (hasSignature(bytes, 'GIF')) return 'image/gif';
  if (hasSignature(bytes, 'RIFF') && hasSignature(bytes, 'WEBP', 8)) return 'image/webp';
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  return `image/${extension === 'jpg' ? 'jpeg' : extension}`;
}

/** Puts the picture files that a page names into the page, so that it stands alone. */
export function embedImagesInSvg(page: string, pagePath: string): Edit[] {
  const edits: Edit[] = [];
  for (const { kind, start, end } of tagsOf(page)) {
    if (kind === 'end') continue;
    let position = start + page.slice(start, end).search(/[\s/>]/);
    for (const { name, value, text } of attributesOf(page.slice(start, end))) {
      position += text.length;
      if (!/^(?:xlink:)?href$/.test(name) || value.startsWith('data:')) continue;
      if (!/\.(?:png|jpe?g|gif|webp)$/i.test(value)) continue; // cameras write "IMG_001.JPG"
      const bytes = readPicture(pagePath, decode(value, { scope: 'attribute' }));
      if (!bytes) continue;
      const data = `data:${getMimeType(value, bytes)};base64,${bytes.toString('base64')}`;
      edits.push({ start: position - 1 - value.length, end: position - 1, text: data });
    }
  }
  return edits;
}
