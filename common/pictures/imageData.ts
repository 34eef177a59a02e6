// Pictures that travel as text, and what their first bytes tell.

const SHORTEST_BASE64 = 256;

/** Whether a text is long enough, and of the right letters, to be a picture without the header of a data URL. */
export function looksLikeBase64(text: string): boolean {
  const data = text.trimEnd();
  return data.length >= SHORTEST_BASE64 && !/[^\w+/=-]/.test(data);
}

export function isDataUrl(value: unknown): boolean {
  return typeof value === 'string' && /^data:/i.test(value);
}

/** Takes any header "data:…;base64," off. The type is in lower case and without parameters; empty without a header. */
export function splitDataUrl(text: string): { mimeType: string; base64: string } {
  const header = /^data:([^;,]{0,255})(?:;[^,]{0,255})?;base64,/i.exec(text);
  return { mimeType: header?.[1]?.trim().toLowerCase() ?? '', base64: header ? text.slice(header[0].length) : text };
}

/** The type that a header names: in lower case, without parameters, and with JPEG under its proper name */
export function plainImageType(contentType?: string | null): string {
  const type = contentType?.split(';')[0]?.trim().toLowerCase() ?? '';
  return type === 'image/jpg' ? 'image/jpeg' : type;
}

/** Each is tried on the first bytes, read as Latin-1. */
const SIGNATURES: [mimeType: string, start: RegExp][] = [
  ['image/png', /^\x89PNG/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/gif', /^GIF8[79]a/],
  ['image/webp', /^RIFF.{4}WEBP/s],
  ['image/bmp', /^BM.{4}\0{4}/s],
  ['image/tiff', /^(II\*\0|MM\0\*)/],
  ['image/avif', /^.{4}ftypavi[fs]/s],
  ['image/heic', /^.{4}ftyp(hei[cx]|mif1)/s],
];
const SIGNATURE_BYTES = 12;

/** The type that a picture's first bytes tell, such as "image/png"; nothing where they are no picture's. */
export function imageTypeOfBytes(bytes: Uint8Array): string | undefined {
  const start = String.fromCharCode(...bytes.subarray(0, SIGNATURE_BYTES));
  return SIGNATURES.find(([, signature]) => signature.test(start))?.[0];
}

/** As much of a picture's file as tells what it is. */
export const PICTURE_HEAD_BYTES = 4096;
const COMMENTS = /<!--.*?-->/gs;
/** It may begin with declarations and comments, as any other XML does. */
const SVG = /^(\xef\xbb\xbf)?([\s\]>]|<[?!][^>]*>)*<svg[\s>]/i;

/** The ending for a picture's file; nothing where the bytes are no picture's. */
export function pictureExtension(bytes: Uint8Array): string | undefined {
  const type = imageTypeOfBytes(bytes);
  if (type) return type === 'image/jpeg' ? 'jpg' : type.slice('image/'.length);
  const text = String.fromCharCode(...bytes.subarray(0, PICTURE_HEAD_BYTES)).replace(COMMENTS, '');
  return SVG.test(text) ? 'svg' : undefined;
}

declare function atob(base64: string): string; // pages and back end both have it

/** The same for bare base64, of which only the beginning is decoded. */
export function imageTypeOfBase64(base64: string): string | undefined {
  const start = base64.slice(0, (SIGNATURE_BYTES / 3) * 4);
  try {
    const decoded = atob(start.replaceAll('-', '+').replaceAll('_', '/'));
    return imageTypeOfBytes(Uint8Array.from(decoded, (letter) => letter.charCodeAt(0)));
  } catch {
    return undefined;
  }
}
