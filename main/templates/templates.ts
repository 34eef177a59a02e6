// The user's own templates.
import { listOf, numberOf, textOf } from '#common/loose';
import {
  type CreativeTemplate,
  TEMPLATE_LIMITS,
  type TemplateImportSource,
  type TemplateInput,
  type TemplateListOptions,
} from '#common/records/creativeTemplate';
import { normalizeTemplateContent } from '#common/templateText';
import { parseColumn, toFlag } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';
import { getCategory } from './categories';
import { isOutsidePicture, type Pictures, picturesOf, removeUploads, withStoredPictures } from './pictures';
import { type Columns, cutText, deleteRow, ifGiven, insertRow, sharedColumns, updateRow } from './rows';

/**
 * The two lists are JSON text in the table. `rowToTemplate` parses them; `fieldColumns` and
 * `textColumns` write them.
 */
type TemplateRow = Omit<CreativeTemplate, 'example_ref_images' | 'variables'> & {
  example_ref_images: string;
  variables: string;
};

/** A change of one of these makes it another template than the one that was submitted. */
const CONTENT_KEYS: (keyof TemplateInput)[] = [
  'category_id',
  'title',
  'description',
  'cover_image',
  'example_ref_images',
  'requires_ref_image',
  'default_size',
  'prompt_template',
  'variables',
  'source_type',
  'source_image',
  'source_inspiration_id',
];

/**
 * Spread over the changes in `updateTemplate`, so the keys have to be column names. With the
 * cloud's id at 0, no link to the earlier submission stays.
 */
const NOT_SUBMITTED = {
  cloud_template_id: 0,
  submission_status: '',
  submission_reject_reason: '',
  submission_reviewed_at: '',
  submission_published_at: '',
  submission_synced_at: '',
};

/** Rows of older versions come out normalised too, without being written. */
function rowToTemplate(row: TemplateRow): CreativeTemplate {
  // The raw row comes first, so that the parsed and converted members after it replace its
  // columns.
  return {
    ...row,
    ...normalizeTemplateContent(row.prompt_template, parseColumn(row.variables, [])),
    example_ref_images: listOf(parseColumn(row.example_ref_images, [])).map(textOf),
    requires_ref_image: toFlag(row.requires_ref_image),
    source_type: row.source_type || 'manual',
    cloud_template_id: numberOf(row.cloud_template_id),
    sort_order: numberOf(row.sort_order),
    is_visible: toFlag(row.is_visible),
  };
}

export function listTemplates({ categoryId, visibleOnly, search }: TemplateListOptions = {}): CreativeTemplate[] {
  const conditions = [
    categoryId && 'category_id = @categoryId',
    visibleOnly && 'is_visible = 1',
    search && '(title LIKE @pattern OR description LIKE @pattern OR prompt_template LIKE @pattern)',
  ].filter(Boolean);
  return getDatabase()
    .prepare<object, TemplateRow>(
      `SELECT * FROM creative_templates WHERE ${conditions.join(' AND ') || 'true'}
       ORDER BY sort_order, created_at DESC, rowid DESC`,
    )
    .all({ categoryId, pattern: `%${search}%` })
    .map(rowToTemplate);
}

export function getTemplate(id: string): CreativeTemplate | null {
  const row = getDatabase().prepare<[string], TemplateRow>('SELECT * FROM creative_templates WHERE id = ?').get(id);
  return row ? rowToTemplate(row) : null;
}

/**
 * Serves both a whole template and a partial change: a member left out becomes undefined, and
 * `rows.ts` does not write such a column. Prompt and variables are missing here because
 * `textColumns` has to make them together.
 */
function fieldColumns(data: Partial<TemplateInput>, pictures: Pictures): Columns {
  // The list in `pictures` is spread first and then replaced by its JSON text. Pictures come from
  // that argument and not from `data`, whose addresses may still be data URLs.
  return {
    ...sharedColumns(data),
    ...pictures,
    example_ref_images: ifGiven(pictures.example_ref_images, JSON.stringify),
    category_id: data.category_id,
    title: cutText(data.title, TEMPLATE_LIMITS.title),
    requires_ref_image: ifGiven(data.requires_ref_image, (flag) => toFlag(flag === true || flag === 1)),
    default_size: cutText(data.default_size, TEMPLATE_LIMITS.size),
    source_type: ifGiven(data.source_type, textOf),
    source_inspiration_id: cutText(data.source_inspiration_id, TEMPLATE_LIMITS.inspirationId),
  };
}

/**
 * Normalising may rename a placeholder, "{{ Big Cat }}" to "{{big_cat}}", and the variables have
 * to follow. So the two columns are written as a pair.
 */
function textColumns(prompt: unknown, entries: unknown): Columns {
  const { prompt_template, variables } = normalizeTemplateContent(textOf(prompt), entries);
  return { prompt_template, variables: JSON.stringify(variables) };
}

/**
 * The files are written before the callback runs. Check, insert and reading back then follow
 * without an await between them, and a throw among them removes the files again.
 */
export function createTemplate(data: TemplateInput): Promise<CreativeTemplate> {
  return withStoredPictures(data, (pictures) => {
    // Asked here, since the category may have gone while the pictures were written.
    if (!getCategory(data.category_id)) throw new Error('分类不存在或已被删除');
    // An empty title gets the default too. This belongs to creating alone: in `fieldColumns` it
    // would also rename a template whose title is emptied by an update.
    const named = { ...data, title: data.title || '未命名模板', source_type: data.source_type || 'manual' };
    // A missing cover takes the first example's address, so one file serves two fields. With
    // neither, the column is not written.
    const id = insertRow('creative_templates', {
      ...fieldColumns(named, { ...pictures, cover_image: pictures.cover_image || pictures.example_ref_images?.[0] }),
      ...textColumns(data.prompt_template, data.variables),
    });
    // Cannot be null, as the row was inserted just above in the same synchronous run.
    return getTemplate(id) as CreativeTemplate;
  });
}

/**
 * Answers null when the row does not exist. Old files go last, once the row no longer names them;
 * if the write throws, they stay.
 */
export async function updateTemplate(id: string, data: Partial<TemplateInput>): Promise<CreativeTemplate | null> {
  let earlierPictures: string[] = [];
  const updated = await withStoredPictures(data, (pictures) => {
    // Read after the new files are written, so the pictures and texts compared and merged below
    // are those the row holds at the moment of the write.
    const stored = getTemplate(id);
    if (!stored) return null;
    // An empty category passes this check and is left to the table's foreign key to refuse.
    if (data.category_id && !getCategory(data.category_id)) throw new Error('目标分类不存在');
    earlierPictures = picturesOf(stored);
    // If only one of the two was given, the other comes from the stored row and both are
    // normalised again.
    const hasText = data.prompt_template !== undefined || data.variables !== undefined;
    // The test is whether a key is present, not whether its value differs: sending the same title
    // resets the submission, sending only `sort_order` does not.
    updateRow('creative_templates', id, {
      ...fieldColumns(data, pictures),
      ...(hasText && textColumns(data.prompt_template ?? stored.prompt_template, data.variables ?? stored.variables)),
      ...(CONTENT_KEYS.some((key) => key in data) && NOT_SUBMITTED),
    });
    return getTemplate(id);
  });
  // One file may serve twice: the cover is often the first example.
  const kept = picturesOf(updated ?? {});
  // With the cover a.jpg and the examples a.jpg and b.png, emptying the examples removes b.png
  // alone, since the cover still keeps a.jpg.
  await removeUploads(earlierPictures.filter((address) => !kept.includes(address)));
  return updated;
}

/**
 * The template is read before its row goes, because the row is what names the files.
 */
export async function deleteTemplate(id: string): Promise<boolean> {
  const template = getTemplate(id);
  if (!template) return false;
  deleteRow('creative_templates', id);
  await removeUploads(picturesOf(template));
  return true;
}

/** The category's templates go with it, and their files with them. */
export async function deleteCategory(id: string): Promise<boolean> {
  if (!getCategory(id)) return false;
  // Listed before the delete: the templates vanish with the category, and the addresses of their
  // files with them.
  const templates = listTemplates({ categoryId: id });
  deleteRow('creative_template_categories', id);
  await removeUploads(templates.flatMap(picturesOf));
  return true;
}

/** A copy of a cloud template that knows nothing of its origin. Its pictures stay where they are. */
export async function importTemplateAsLocal(source: TemplateImportSource, categoryId: string) {
  if (!getCategory(categoryId)) throw new Error('目标分类不存在');
  // No source type or inspiration is passed, so the copy counts as "manual". A data URL among the
  // pictures becomes a file of ours on the way through `createTemplate`.
  return createTemplate({
    category_id: categoryId,
    title: source.title || '新模板',
    description: source.description,
    cover_image: isOutsidePicture(source.cover_image) ? source.cover_image : '',
    example_ref_images: listOf(source.example_ref_images).filter(isOutsidePicture),
    requires_ref_image: source.requires_ref_image,
    default_size: source.default_size,
    prompt_template: source.prompt_template,
    variables: source.variables,
  });
}

interface SubmissionStateUpdate {
  /** None keeps the stored one. */
  cloudTemplateId?: number;
  status: string;
  /**
   * Unlike the cloud's id, this and the two dates are emptied when left out.
   */
  rejectReason?: string;
  reviewedAt?: string;
  publishedAt?: string;
}

/** Records what the cloud said about a submission; a template that has gone meanwhile is passed over. */
export function updateTemplateSubmissionState(id: string, state: SubmissionStateUpdate): void {
  // Goes straight to `updateRow` and not through `updateTemplate`, so recording a state does not
  // reset it.
  const { cloudTemplateId, status, rejectReason = '', reviewedAt = '', publishedAt = '' } = state;
  updateRow('creative_templates', id, {
    cloud_template_id: cloudTemplateId,
    submission_status: status.slice(0, 30),
    submission_reject_reason: rejectReason.slice(0, 500),
    submission_reviewed_at: reviewedAt,
    submission_published_at: publishedAt,
    submission_synced_at: new Date().toISOString(),
  });
}
