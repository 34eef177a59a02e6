// A template as the form that the cloud's review takes.
import { type CreativeTemplate, TEMPLATE_LIMITS } from '#common/records/creativeTemplate';
import { loadImageForUpload, type UploadRules } from '#main/cloud/uploadImage';

/**
 * The 8 MB named in `tooLarge` repeats `maxBytes` (8 * 1024 * 1024 = 8388608) by hand, so the two
 * have to change together.
 */
const PICTURE_RULES: UploadRules = {
  maxBytes: 8 * 1024 * 1024,
  undecodable: '图片格式无法解析',
  tooLarge: '图片过大，自动压缩后仍超过 8MB',
  missing: '本地图片文件不存在或已被删除',
  unreadable: '读取图片失败：',
  notAFile: '图片路径不是一个文件',
  wrongExtension: '图片仅支持 PNG / JPEG / WEBP 格式',
  downloadFailed: '下载图片失败：',
  downloadRefused: '下载图片失败或格式不支持',
};

/**
 * Without a cover the first example stands in for it and is sent twice, as `cover` and as `ref-1`.
 * Empty addresses drop out last, after the numbering: of the examples ['', b], b is still `ref-2`.
 */
function pictureParts({ cover_image, source_image, example_ref_images }: CreativeTemplate) {
  // Reading a row does not cut its list, so the limit is applied here again.
  const examples = example_ref_images.slice(0, TEMPLATE_LIMITS.pictures);
  return [
    { field: 'cover_image', name: 'cover', label: '封面图', address: cover_image || examples[0] || '' },
    { field: 'source_image', name: 'source', label: '来源图', address: source_image },
    ...examples.map((address, index) => ({
      field: 'example_ref_images[]',
      name: `ref-${index + 1}`,
      label: `示例参考图 ${index + 1}`,
      address,
    })),
  ].filter(({ address }) => address);
}

/** The form holds bytes and no streams, since it is sent again after a 401. A failure names the picture to blame. */
export async function buildSubmissionForm(template: CreativeTemplate, cloudCategoryId: number) {
  const form = new FormData();
  form.set('local_template_id', template.id);
  form.set('category_id', String(cloudCategoryId));
  form.set('title', template.title.trim());
  form.set('description', template.description);
  form.set('requires_ref_image', String(template.requires_ref_image));
  form.set('default_size', template.default_size);
  form.set('prompt_template', template.prompt_template);
  form.set('variables', JSON.stringify(template.variables));
  form.set('source_type', template.source_type);
  // Left out unless it is all digits: '42' is sent, while '' and 'a42' are not.
  if (/^\d+$/.test(template.source_inspiration_id)) form.set('source_inspiration_id', template.source_inspiration_id);

  let compressed = false;
  // One picture after the other; the first that fails ends the whole form, under its own label.
  for (const { field, name, label, address } of pictureParts(template)) {
    const picture = await loadImageForUpload(address, PICTURE_RULES).catch((cause: Error) => {
      throw new Error(`${label}：${cause.message}`, { cause });
    });
    // Appended, not set: the examples share one field name, and `set` would keep just the last of
    // them.
    form.append(field, picture.blob, `${name}.${picture.ext}`);
    compressed ||= picture.compressed;
  }
  return { form, compressed };
}
