// Inspirations: the list that ships with the application, and the cloud's square.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, listOf, membersOf, numberOf, textOf } from '#common/loose';
import {
  categoriesOf,
  type Inspiration,
  type InspirationPage,
  type InspirationQuery,
} from '#common/records/inspiration';
import { applicationRoot } from '#main/core/installation/application';
import { getPublic, listQuery, resolvePicture, resolvePictures } from './publicLists';

const TIME_LIMIT_MS = 8000;
const SHIPPED_PAGE_SIZE = 20;
const SQUARE_PAGE_SIZE = 40;

/**
 * Holds the promise, not the list, so overlapping calls share one read of the file.
 */
let shipped: Promise<Inspiration[]> | undefined;

function loadInspirations(): Promise<Inspiration[]> {
  // An unreadable or malformed file counts as an empty list, and that result is kept as well until
  // the process ends. Entries that are not records are dropped, but the fields of the others go
  // unchecked, which is why the search below wraps them in listOf and textOf.
  shipped ??= readFile(join(applicationRoot(), 'resources', 'inspirations.json'), 'utf8')
    .then((text) => listOf(JSON.parse(text)).filter(isRecord) as unknown as Inspiration[])
    .catch(() => []);
  return shipped;
}

export async function listInspirations(query: InspirationQuery = {}): Promise<InspirationPage> {
  const all = await loadInspirations();
  const search = query.search?.toLowerCase() ?? '';
  // The category must match exactly, while the search ignores case and may hit any one of the
  // texts. An empty search is part of every text and so filters nothing.
  const found = all.filter(
    ({ category, title, prompt_cn, prompt_en, tags }) =>
      (!query.category || category === query.category) &&
      [title, prompt_cn, prompt_en, ...listOf(tags)].some((text) => textOf(text).toLowerCase().includes(search)),
  );
  const pageSize = query.pageSize || SHIPPED_PAGE_SIZE;
  // Pages count from 1: page 3 at 20 a page starts at index 40, so 45 matches leave 5 items. The
  // categories returned come from the whole list, so a filter does not shorten the choice.
  const start = ((query.page || 1) - 1) * pageSize;
  return { items: found.slice(start, start + pageSize), total: found.length, categories: categoriesOf(all) };
}

export async function getInspiration(id: string): Promise<Inspiration | null> {
  return (await loadInspirations()).find((item) => item.id === id) ?? null;
}

/** The square can be shown without them, so a failure reads as none. */
async function fetchCategories(): Promise<{ id: number; name: string }[]> {
  const { data } = await getPublic('/inspiration/categories', TIME_LIMIT_MS).catch(() => ({ data: [] }));
  return listOf(data)
    .map(membersOf)
    .map(({ id, name }) => ({ id: numberOf(id), name: textOf(name) }));
}

export async function getInspirationCategories(): Promise<string[]> {
  return (await fetchCategories()).map(({ name }) => name);
}

/**
 * The prefix is part of the id from here on: 9 becomes "custom-9". An empty cover turns into
 * undefined, and ref_image repeats the first picture that could be resolved.
 */
function mapInspiration(item: Record<string, unknown>): Inspiration {
  const ref_images = resolvePictures(item.ref_images);
  return {
    id: `custom-${textOf(item.id)}`,
    title: textOf(item.title),
    prompt_cn: textOf(item.prompt_cn),
    prompt_en: textOf(item.prompt_en),
    category: textOf(membersOf(item.category).name),
    tags: [],
    cover_image: resolvePicture(item.cover_image) || undefined,
    ref_image: ref_images[0],
    ref_images,
    generation_size: textOf(item.generation_size),
    uploader_nickname: textOf(item.uploader_nickname),
  };
}

export async function fetchOnlineInspirations(query: InspirationQuery = {}): Promise<InspirationPage> {
  // An entry with id 0 or no name is neither offered to the user nor used as a filter.
  const categories = (await fetchCategories()).filter(({ id, name }) => id && name);
  // Queries name a category but the cloud filters by id, so the categories have to be fetched
  // first. If "设计" has id 4, category_id=4 is sent; a name without a match sends no category_id,
  // and the list comes back unfiltered.
  const fields = listQuery({
    page: query.page || 1,
    pageSize: query.pageSize || SQUARE_PAGE_SIZE,
    categoryId: categories.find(({ name }) => name === query.category)?.id,
    search: query.search,
  });
  // Unlike the categories, the list itself is required, so its failure reaches the caller.
  const answer = await getPublic(`/inspiration/list?${fields}`, TIME_LIMIT_MS);
  const items = listOf(answer.items).map(membersOf).map(mapInspiration);
  return { items, total: numberOf(answer.total) || items.length, categories: categories.map(({ name }) => name) };
}
