// The templates that the cloud has published.
import type { CloudTemplateCategory } from '#common/cloud/templates';
import { listOf, membersOf, numberOf, textOf } from '#common/loose';
import type { CloudCreativeTemplate, CloudTemplatePage, CloudTemplateQuery } from '#common/records/creativeTemplate';
import { getPublic, listQuery, PublicListError, resolvePicture, resolvePictures } from './publicLists';

const TIME_LIMIT_MS = 12_000;
const PAGE_SIZE = 24;

const getFromCloud = (path: string) => getPublic(`/creative-templates/${path}`, TIME_LIMIT_MS);

/** A cloud that has no templates at all does not know the address. */
async function getList(path: string): Promise<Record<string, unknown>> {
  try {
    // The await matters: returning the bare promise would let its rejection slip past the catch
    // below.
    return await getFromCloud(path);
  } catch (error) {
    // The empty object carries no items, total or page, so the callers' own fallbacks fill the
    // answer: page 2 of an unknown list comes back as page 2 with total 0. Any other failure, such
    // as a 500, goes on to the caller.
    if (error instanceof PublicListError && error.status === 404) return {};
    throw error;
  }
}

/**
 * Lists and single templates both pass through here and so have the same shape. Category fields on
 * the item win over the nested category: with only { category: { id: 2 } }, category_id becomes 2.
 */
function mapTemplate(item: Record<string, unknown>): CloudCreativeTemplate {
  const category = membersOf(item.category);
  return {
    id: numberOf(item.id),
    category_id: numberOf(item.category_id || category.id),
    category_name: textOf(item.category_name || category.name),
    title: textOf(item.title),
    description: textOf(item.description),
    cover_image: resolvePicture(item.cover_image),
    example_ref_images: resolvePictures(item.example_ref_images),
    requires_ref_image: item.requires_ref_image ? 1 : 0,
    default_size: textOf(item.default_size),
    prompt_template: textOf(item.prompt_template),
    variables: listOf(item.variables),
    sort_order: numberOf(item.sort_order),
    updated_at: textOf(item.updated_at) || undefined,
  };
}

export async function fetchCloudCategories(): Promise<CloudTemplateCategory[]> {
  const { data } = await getList('categories');
  return listOf(data)
    .map(membersOf)
    .map(({ id, name, description, sort_order }) => ({
      id: numberOf(id),
      name: textOf(name),
      description: textOf(description),
      sort_order: numberOf(sort_order),
    }));
}

export async function fetchCloudTemplates(query: CloudTemplateQuery = {}): Promise<CloudTemplatePage> {
  const page = query.page || 1;
  const pageSize = query.pageSize || PAGE_SIZE;
  // The defaults stand after the spread, so an undefined or zero page in the query cannot replace
  // them.
  const answer = await getList(`list?${listQuery({ ...query, page, pageSize })}`);
  const items = listOf(answer.items).map(membersOf).map(mapTemplate);
  // Without a total, the items of this page are counted: one item gives total 1.
  return {
    items,
    total: numberOf(answer.total) || items.length,
    page: numberOf(answer.current_page) || page,
    pageSize: numberOf(answer.per_page) || pageSize,
  };
}

export async function fetchCloudTemplate(id: number | string): Promise<CloudCreativeTemplate> {
  // Encoding keeps the id within one path segment: "../3" is sent as "..%2F3". This skips getList,
  // so a 404 rejects here instead of turning into a blank template.
  return mapTemplate(await getFromCloud(encodeURIComponent(id)));
}
