/*
 * Runs the template operations on a temporary data folder and compares what they return with the
 * files that are left in the upload folder. Pictures are given as data URLs, since those are what
 * becomes files. Before each test the categories are deleted, which takes their templates along,
 * the upload folder is removed, and one new category is made for the test to use. Submission
 * states are set directly through `updateTemplateSubmissionState`, without asking the cloud.
 */
import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { getDatabase } from '#main/core/store/database';
import { useTemporaryUserData } from '#main/testing/userData';
import { creativeTemplateOperations as templates } from './operations';
import { updateTemplateSubmissionState } from './templates';

const dataDir = useTemporaryUserData();
const folder = join(dataDir, 'creative-template-uploads');
/**
 * The folder is made with the first stored picture, and listing it before that would throw.
 */
const uploads = () => (existsSync(folder) ? readdirSync(folder).map((name) => join(folder, name)) : []);
/**
 * The content is plain text and no real image: `picture('a')` gives "data:image/png;base64,YQ==".
 */
const picture = (content: string, type = 'png') => `data:image/${type};base64,${btoa(content)}`;

let category_id: string;
beforeEach(() => {
  getDatabase().exec('DELETE FROM creative_template_categories');
  rmSync(folder, { recursive: true, force: true });
  category_id = templates.createCategory({}).id;
});

test('a file goes only when no picture field names it any more', async () => {
  // Four go in and two are stored: the equal JPEGs count once, the "svg+xml" is dropped, and the
  // BMP gets the ending "png". The cover, not given, is the first of them.
  const example_ref_images = [picture('a', 'jpeg'), picture('a', 'jpeg'), picture('x', 'svg+xml'), picture('b', 'bmp')];
  const {
    id,
    title,
    cover_image,
    example_ref_images: stored,
  } = await templates.create({ category_id, example_ref_images });
  expect(title).toBe('未命名模板');
  expect(stored).toEqual([cover_image, expect.stringMatching(/\.png$/)]);
  expect(cover_image).toMatch(/\d+_\w{8}\.jpg$/);

  await templates.update(id, { example_ref_images: [] });
  // The PNG is gone, but the JPEG stays because the cover still names it.
  expect(uploads()).toEqual([cover_image]);
  await templates.update(id, { cover_image: '' });
  expect(uploads()).toEqual([]);
});

test('deleting takes our files along, and no others', async () => {
  // Lies beside the folder, yet its path begins with the folder's whole name. A comparison without
  // the separator at the end would delete it.
  const own = `${folder}-照片.png`;
  writeFileSync(own, 'mine');
  const other = await templates.create({ category_id, source_image: picture('b') });
  // Resolved like a path, this would climb to the root and down to the other template's file. It
  // has to be passed over as not absolute.
  const climbing = `https://x/${'../'.repeat(30)}${other.source_image}`;
  const example_ref_images = [own, `${folder}/../creative-template-uploads-照片.png`, climbing, picture('a')];
  const first = await templates.create({ category_id, example_ref_images });

  expect([await templates.delete(first.id), await templates.delete(first.id)]).toEqual([true, false]);
  // The one left belongs to `other`.
  expect(uploads()).toHaveLength(1);
  expect(await templates.deleteCategory(category_id)).toBe(true);
  expect([uploads(), templates.list(), existsSync(own)]).toEqual([[], [], true]);
});

test('a refused write leaves neither row nor files', async () => {
  const stored = await templates.create({ category_id });
  const cover_image = picture('a');
  await expect(templates.update(stored.id, { category_id: 'gone', cover_image })).rejects.toThrow('目标分类不存在');
  // An empty category skips the lookup and is refused by the database itself, so both ways of
  // failing have to clear the new file.
  await expect(templates.update(stored.id, { category_id: '', cover_image })).rejects.toThrow('FOREIGN KEY');
  expect(await templates.update('gone', { cover_image })).toBeNull();

  const doomed = templates.createCategory({ name: '将被删除' });
  const creating = templates.create({ category_id: doomed.id, cover_image });
  // Not awaited, and neither is the creation above: the category has to go between the start of
  // the creation and its insert.
  void templates.deleteCategory(doomed.id); // while the picture is written
  await expect(creating).rejects.toThrow('分类不存在或已被删除');
  expect([uploads(), templates.list()]).toEqual([[], [stored]]);
});

test('order and visibility keep a submission; any content resets it', async () => {
  const { id } = await templates.create({ category_id, title: '猫' });
  updateTemplateSubmissionState(id, { cloudTemplateId: 7, status: 'approved' });
  const submitted = templates.get(id);
  // Equal in every member, the time of the last update included: nothing is written at all.
  expect(await templates.update(id, {})).toEqual(submitted);
  expect(await templates.update(id, { sort_order: 3, is_visible: false })).toMatchObject({
    submission_status: 'approved',
    is_visible: 0,
  });
  // The title is the same as before; that it was given is enough to reset the submission.
  expect(await templates.update(id, { title: '猫' })).toMatchObject({ submission_status: '', cloud_template_id: 0 });
});

test('lists are filtered, and ordered by their number and then newest first', async () => {
  const other = templates.createCategory({ name: '海报' }).id;
  await templates.create({ category_id, title: 'late', sort_order: 1, description: 'A Cat' });
  await templates.create({ category_id, title: 'old', prompt_template: 'cats', is_visible: 0 });
  await templates.create({ category_id: other, title: 'new' });
  const titles = (options?: object) => templates.list(options).map(({ title }) => title);
  // "late" has the number 1 and comes last. The other two may be made within one millisecond, and
  // then the later row goes first.
  expect(titles()).toEqual(['new', 'old', 'late']);
  // Found in the prompt "cats" and in the description "A Cat", whatever the case.
  expect(titles({ search: 'CAT' })).toEqual(['old', 'late']);
  expect(titles({ categoryId: category_id, visibleOnly: true })).toEqual(['late']);
});

test('a row of an older version is read normalised, and rendered', async () => {
  const { id } = await templates.create({ category_id, default_size: '3:4' });
  // Written past the operations: variables that are broken JSON, and an object where the examples
  // should be a list.
  getDatabase().exec(
    `UPDATE creative_templates SET prompt_template = '{{ Big Cat }}', variables = '{', example_ref_images = '{}'`,
  );
  expect(templates.render(id)).toMatchObject({ prompt: '{{big_cat}}', missing: ['big_cat'], example_ref_images: [] });
  expect(templates.render(id, { big_cat: '虎' })).toMatchObject({ ok: true, prompt: '虎', default_size: '3:4' });
  expect(templates.render('gone')).toEqual({ ok: false, error: 'not_found' });
});

test('an import keeps web pictures, and no path of this computer', async () => {
  // Of all these only the https address survives, and as the first example it becomes the cover
  // too. "DATA:" in capitals does not pass as a data URL.
  const source = {
    cover_image: '/etc/secret.png',
    example_ref_images: ['file:///a.png', 'C:\\b.png', 'DATA:image/../../d.png', 'https://x/c.png'],
  };
  expect(await templates.importLocal(source, category_id)).toMatchObject({
    title: '新模板',
    cover_image: 'https://x/c.png',
    example_ref_images: ['https://x/c.png'],
  });
  await expect(templates.importLocal(source, 'gone')).rejects.toThrow('目标分类不存在');
});
