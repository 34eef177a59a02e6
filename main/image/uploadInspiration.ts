// Shares a creation in the cloud's inspiration square. Nothing of it is stored here.
import {
  type CloudActionResult,
  type InspirationUploadRequest,
  MAX_INSPIRATION_REFERENCES,
} from '#common/cloud/templates';
import { textOf } from '#common/loose';
import { getCloudToken } from '#main/cloud/cloudLogin';
import { askCloud, contributionRefusalOf, toResult } from '#main/cloud/contributions';
import { loadFileForUpload, loadImageForUpload, type UploadRules } from '#main/cloud/uploadImage';

/**
 * Has to cover the sending of a cover and several references, each of which may be up to 5 MB.
 */
const ANSWER_LIMIT_MS = 300_000;

const REFERENCE: UploadRules = {
  maxBytes: 5 * 1024 * 1024,
  undecodable: '参考图格式无法解析',
  tooLarge: '参考图过大，自动压缩后仍超过 5MB',
  missing: '参考图文件不存在或已被删除',
  unreadable: '读取参考图失败：',
  notAFile: '参考图路径不是一个文件',
  wrongExtension: '参考图仅支持 PNG / JPEG / WEBP 格式',
  downloadFailed: '下载参考图失败：',
  downloadRefused: '下载参考图失败或格式不支持',
};

/**
 * The spread comes first so that the texts below replace those for references; the size limit and
 * the two download texts stay shared.
 */
const CREATION: UploadRules = {
  ...REFERENCE,
  undecodable: '图片格式无法解析',
  tooLarge: '原图过大，自动压缩后仍超过 5MB，请手动调整尺寸后重试',
  missing: '本地图片文件不存在或已被删除',
  unreadable: '读取图片失败：',
  notAFile: '路径不是一个文件',
  wrongExtension: '仅支持 PNG / JPEG / WEBP 格式',
};

/**
 * Throws for the first fault only, so the order decides which message the user sees. A
 * `categoryId` of 0 counts as not chosen.
 */
function checkRequest(request: InspirationUploadRequest) {
  if (!request.resultPath) throw new Error('创作图片路径为空');
  if (!request.title?.trim()) throw new Error('标题不能为空');
  if (!request.categoryId) throw new Error('请选择分类');
  if (!['cn', 'en'].includes(request.promptLang)) throw new Error('提示词语言无效');
  if (!request.promptText?.trim()) throw new Error('提示词内容为空');
  if (!getCloudToken()) throw new Error('未登录云端账号，无法上传');
}

/**
 * Loads the pictures one after the other. The first that fails rejects the whole form, so nothing
 * is sent with a picture left out.
 */
async function buildForm(request: InspirationUploadRequest) {
  const form = new FormData();
  form.append('category_id', String(request.categoryId));
  form.append('title', request.title.trim());
  form.append('prompt_lang', request.promptLang);
  // Goes out untrimmed, though `checkRequest` refuses a prompt of blanks alone.
  form.append('prompt_text', request.promptText);
  const size = request.generationSize?.trim();
  if (size) form.append('generation_size', size);

  const cover = await loadFileForUpload(request.resultPath, CREATION);
  form.append('cover_image', cover.blob, `creation.${cover.ext}`);
  let { compressed } = cover;
  // Cut to the maximum before empty entries are skipped, so these use up places too: `['', x]`
  // gives only `ref-2`.
  for (const [index, source] of (request.refImages ?? []).slice(0, MAX_INSPIRATION_REFERENCES).entries()) {
    if (!source) continue;
    const reference = await loadImageForUpload(source, REFERENCE);
    form.append('ref_images[]', reference.blob, `ref-${index + 1}.${reference.ext}`);
    // Stays true once any picture, the cover included, had to be compressed.
    compressed ||= reference.compressed;
  }
  return { form, compressed };
}

export function uploadInspiration(request: InspirationUploadRequest): Promise<CloudActionResult> {
  return toResult(async () => {
    // Inside the callback, so that a failed check becomes an `ok: false` result like any later
    // failure, not an exception for the caller.
    checkRequest(request);
    const { form, compressed } = await buildForm(request);
    const options = { method: 'POST', body: form, timeoutMs: ANSWER_LIMIT_MS }; // the dialog cannot be closed meanwhile
    const answer = await askCloud('/client/inspirations', options, '灵感广场上传 401');
    if (answer.ok) return { ok: true, data: answer.data, compressed };
    // `||` rather than `??`, since an empty text must also give way to the status: a 502 without a
    // body becomes `HTTP 502`.
    throw new Error(contributionRefusalOf(answer) ?? (textOf(answer.data.error) || `HTTP ${answer.status}`));
  });
}
