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

export function dataUriToBlob(dataUri: string) {
  const comma = dataUri.indexOf(',');
  const type = /^data:([^;,]+)/.exec(dataUri)?.[1] ?? 'application/octet-stream';
  return new Blob([decodeBase64(dataUri.slice(comma + 1))], { type });
}

/** Stops the page for a while when the file is large; `blobToDataUri` does the same in a worker. */
export function toDataUri(blob: Blob) {
  return new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}
