// A brand's icon: where it comes from, what it must be, and the forms in which the systems want it.
import http from 'node:http';
import https from 'node:https';
import { buffer } from 'node:stream/consumers';
import { Refusal } from '../common.mjs';

const REDIRECTS = [301, 302, 307, 308];
const SILENT_FOR_MS = 30_000;

const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const MAX_BYTES = 2 * 1024 * 1024;
const SIDE = { least: 512, most: 1024 };

export function downloadFile(address, redirectsLeft = 3) {
  return new Promise((resolve, reject) => {
    const client = /^https:/i.test(address) ? https : http;
    const request = client.get(address, { timeout: SILENT_FOR_MS }, (response) => {
      const { statusCode, headers } = response;
      if (statusCode === 200) return buffer(response).then(resolve, reject);
      response.destroy();
      const isFollowed = REDIRECTS.includes(statusCode) && redirectsLeft > 0 && headers.location;
      if (!isFollowed || !URL.canParse(headers.location, address)) {
        return reject(new Error(`HTTP ${statusCode} on ${address}`));
      }
      resolve(downloadFile(new URL(headers.location, address).href, redirectsLeft - 1));
    });
    request.on('error', reject).on('timeout', () => {
      reject(new Error('icon download timeout'));
      request.destroy();
    });
  });
}

/** Answers the size of an icon that is fit for a brand. */
export function validatePng(bytes) {
  if (bytes.length > MAX_BYTES) throw new Refusal('icon > 2MB');
  if (bytes.length < 24 || !PNG_SIGNATURE.equals(bytes.subarray(0, 8))) {
    throw new Refusal('icon is not a valid PNG (magic mismatch)');
  }
  const [width, height] = [bytes.readUInt32BE(16), bytes.readUInt32BE(20)];
  if (Math.min(width, height) < SIDE.least || Math.max(width, height) > SIDE.most) {
    throw new Refusal(`icon size out of range (must be ${SIDE.least}~${SIDE.most}): ${width}x${height}`);
  }
  if (width !== height) throw new Refusal(`icon must be square: got ${width}x${height}`);
  return { width, height };
}

/** The icon as "ico" for Windows or "icns" for macOS. */
export async function convertIcon(png, format) {
  const [{ default: sharp }, { default: icons }] = await Promise.all([import('sharp'), import('png2icons')]);
  // The converter takes a damaged file for a picture, so it gets one that has been decoded and written anew.
  const sound = await sharp(png)
    .ensureAlpha()
    .png()
    .toBuffer()
    .catch((error) => {
      throw new Refusal(`icon is not a valid PNG (${error.message})`);
    });
  return format === 'ico'
    ? icons.createICO(sound, icons.BICUBIC, 0, false, true)
    : icons.createICNS(sound, icons.BICUBIC, 0);
}
