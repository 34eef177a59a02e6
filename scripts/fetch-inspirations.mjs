// Rebuilds resources/inspirations.json from the image-prompt gallery whose search address INSPIRATIONS_URL names.
// A number behind the command is the most pages to fetch.
import { existsSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { writeFile } from './common.mjs';
import { root } from './setup.mjs';

/**
 * Plays two parts: it is sent along as the page size, and collect() takes a page with fewer items
 * for the last one.
 */
const PAGE_SIZE = 20;
const MOST_PAGES = 5;

/** The first category of which a word occurs in a tag holds. */
const CATEGORIES = [
  ['人物', /人物|角色/],
  ['风景', /风景|建筑/],
  ['动漫', /动漫|卡通/],
  ['设计', /设计|创意/],
];

function searchAddress() {
  const address = process.env.INSPIRATIONS_URL?.trim() ?? '';
  if (/^https?:/i.test(address) && URL.canParse(address)) return new URL(address);
  throw new Error("Set INSPIRATIONS_URL to the http or https address of the gallery's search.");
}

export async function fetchPage(page, pageSize = PAGE_SIZE) {
  const address = searchAddress();
  // set() replaces a "page" that the address already has, and leaves its other search parameters
  // alone.
  address.searchParams.set('page', page);
  address.searchParams.set('pageSize', pageSize);
  const { errorCode, errorMsg, result } = await (await fetch(address)).json();
  if (errorCode !== 0) throw new Error(errorMsg);
  return result;
}

export function mapToInspiration({ conversationId, prompt, tag, images }) {
  // Anything but a list counts as no tags, which leads to the default title and category below.
  const tags = Array.isArray(tag) ? tag : [];
  const image = images?.[0]?.url;
  // The order of CATEGORIES decides, not that of the tags: ['创意', '卡通人物'] gives 人物, though 设计 and
  // 动漫 match too. Without an image both image keys are left out.
  return {
    id: `ernie-${conversationId}`,
    title: tags[0] || 'AI 创作',
    prompt_cn: prompt,
    prompt_en: prompt,
    category: CATEGORIES.find(([, words]) => tags.some((text) => words.test(text)))?.[0] ?? '创意',
    tags: tags.slice(0, 5),
    ...(image && { ref_image: image, cover_image: image }),
  };
}

/** A page that fails ends the fetching; what came before it counts. */
async function collect(mostPages) {
  const list = [];
  for (let page = 1; page <= mostPages; page++) {
    console.log(`Fetching page ${page}/${mostPages}...`);
    try {
      const items = (await fetchPage(page))?.data;
      if (!Array.isArray(items)) throw new Error('The answer holds no list of items.');
      list.push(...items.map(mapToInspiration));
      console.log(`✓ Got ${items.length} items from page ${page}`);
      // A full page of 20 asks for the next one, a page of 7 ends the loop. If the last page is
      // just full, one more request brings an empty list.
      if (items.length >= PAGE_SIZE) continue;
      console.log('Reached end of results');
    } catch (error) {
      // When the connection fails, fetch throws a bare "fetch failed" and keeps the reason in
      // `cause`.
      console.error(`Failed to fetch page ${page}:`, error.cause?.message || error.message);
    }
    // Reached after a short page and after a failure; a full page has skipped it by `continue`.
    break;
  }
  return list;
}

export async function fetchAllInspirations(mostPages = MOST_PAGES) {
  console.log('Fetching inspirations from ERNIE Image API...');
  const list = await collect(mostPages);
  console.log(`\nTotal inspirations fetched: ${list.length}`);
  if (!list.length) throw new Error('Nothing was fetched: the shipped list stays as it is.');
  const path = join(root, 'resources/inspirations.json');
  writeFile(path, JSON.stringify(list, null, 2));
  console.log(`Saved to: ${path}`);
  return list;
}

const [, command = '', pages] = process.argv;
// True when the script is run, not when it is imported. realpathSync throws on a missing path,
// hence existsSync first; it also resolves links, as import.meta.url does.
if (existsSync(command) && realpathSync(command) === fileURLToPath(import.meta.url)) {
  // No number, and 0 too, falls back to MOST_PAGES.
  await fetchAllInspirations(Number.parseInt(pages, 10) || MOST_PAGES).catch((error) => {
    console.error(error.message);
    process.exitCode = 1;
  });
}
