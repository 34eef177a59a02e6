export function isUrl(text: string): boolean {
  try {
    return ['http:', 'https:'].includes(new URL(text).protocol);
  } catch {
    return false;
  }
}

/** Turns any text into a plain file name. */
function sanitizeName(text: string): string {
  const name = text
    .trim()
    .replace(/[^A-Za-z\d_.-]/g, '_')
    .replace(/^[._]+|[._]+$/g, '')
    .replace(/__+/g, '_');
  return name.slice(0, 120) || 'source';
}

/** The name under which a web source is stored: its host and path, without query and fragment. */
export function deriveUrlBasename(address: string): string {
  const { host, pathname } = new URL(address);
  const path = pathname.replace(/^\/|\/$/g, '').replace(/\//g, '_');
  return path ? `${sanitizeName(host)}_${sanitizeName(path)}` : sanitizeName(host);
}
