/** Forgives white space and missing padding, and throws on anything that is no base64. */
export function decodeBase64(text: string) {
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let index = 0; index < binary.length; index += 1) bytes[index] = binary.charCodeAt(index);
  return bytes;
}

export function encodeBase64(parts: Uint8Array[]) {
  const CHUNK = 0x8000; // as many arguments as a call takes safely
  let binary = '';
  for (const part of parts) {
    for (let at = 0; at < part.length; at += CHUNK) binary += String.fromCharCode(...part.subarray(at, at + CHUNK));
  }
  return btoa(binary);
}
