import { mkdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { decode } from 'html-entities';
import { ensureUnique } from '../shared/files';
import { messageOf } from '../shared/tool';
import { downloadImage } from './fetch';
import { findTags, quotedValues } from './markup';

/** The address of an image tag: the last one in it, since pages that load pictures late begin with a stand-in. */
export function imageAddress(tag: string): string | undefined {
  const addresses = quotedValues(tag, 'src|data-original');
  return addresses.filter((address) => !address.startsWith('data:')).pop() ?? addresses.pop();
}

/** A text as the stem of a file name: letters, digits, Chinese characters and "_". */
export function sanitizeFilename(text: string): string {
  return text
    .replace(/\s+/g, '_')
    .replace(/[^\u4e00-\u9fa5a-zA-Z0-9_]/g, '')
    .replace(/_+/g, '_')
    .slice(0, 80);
}

function buildImageFilename(address: string, index: number): string {
  const segment = new URL(address).pathname.replace(/\/$/, '').split('/').pop() ?? '';
  const dot = segment.lastIndexOf('.');
  const [stem, extension] = dot > 0 ? [segment.slice(0, dot), segment.slice(dot)] : [segment, ''];
  return `${sanitizeFilename(stem) || `image_${index}`}${/^\.[a-z\d]{1,4}$/i.test(extension) ? extension : '.jpg'}`;
}

/** Downloads the pictures of some markup; answers where those lie that came, by their addresses in the markup. */
export async function processImages(markup: string, pageAddress: string, folder: string): Promise<Map<string, string>> {
  const addresses = findTags(markup, 'img').flatMap((tag) => imageAddress(tag) ?? []);
  const saved = new Map<string, string>();
  if (!addresses.length) return saved;
  console.log(`   [Processing] Found ${addresses.length} images...`);
  mkdirSync(folder, { recursive: true });

  let index = 0;
  for (const raw of new Set(addresses)) {
    if (/^(?:data:|#)/.test(raw)) continue;
    try {
      const address = new URL(decode(raw, { scope: 'attribute' }), pageAddress).href;
      const path = ensureUnique(join(folder, buildImageFilename(address, index)), 1);
      await downloadImage(address, path);
      saved.set(raw, `${basename(folder)}/${basename(path)}`);
    } catch (error) {
      console.log(`   [WARN] Image fail ${raw}: ${messageOf(error)}`);
    }
    index += 1;
  }
  return saved;
}
