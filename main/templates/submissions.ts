// Sending templates to the cloud's review, and keeping what it says about them.
import type { CloudActionResult } from '#common/cloud/templates';
import { listOf, membersOf, numberOf, textOf } from '#common/loose';
import type { CreativeTemplate, TemplateSubmitRequest } from '#common/records/creativeTemplate';
import { getCloudToken } from '#main/cloud/cloudLogin';
import { type Answer, askCloud, contributionRefusalOf, toResult } from '#main/cloud/contributions';
import { buildSubmissionForm } from './submissionForm';
import { getTemplate, updateTemplateSubmissionState } from './templates';

const PATH = '/client/creative-templates';
/**
 * Ids beyond this are left out of the question: of 130 distinct ones, the last 30 keep the state
 * they have.
 */
const MAX_STATUS_IDS = 100;

/**
 * An empty message falls through to the error, and two empty ones to the bare status, such as
 * "HTTP 500".
 */
function reasonOf({ status, data }: Answer): string {
  return textOf(data.message) || textOf(data.error) || `HTTP ${status}`;
}

function requireTemplate(id: string): CreativeTemplate {
  const template = getTemplate(id);
  if (!template) throw new Error('模板不存在或已被删除');
  return template;
}

/**
 * The checks stand before the form is built, so that no picture is loaded for a template that
 * lacks a title, a prompt or a category.
 */
export function submitCreativeTemplate(request: TemplateSubmitRequest): Promise<CloudActionResult> {
  return toResult(async () => {
    if (!getCloudToken()) throw new Error('未登录云端账号，无法投稿');
    const template = requireTemplate(request.templateId);
    if (!request.cloudCategoryId) throw new Error('请选择云端分类');
    if (!template.title.trim()) throw new Error('模板标题不能为空');
    if (!template.prompt_template.trim()) throw new Error('模板提示词不能为空');

    const { form, compressed } = await buildSubmissionForm(template, request.cloudCategoryId);
    const answer = await askCloud(`${PATH}/submit`, { method: 'POST', body: form }, '创意模板投稿 401');
    const { ok, status, data } = answer;
    // A 409 goes on from here: what it says of the submission is stored just as after a success,
    // and only the returned result differs.
    if (!ok && status !== 409) throw new Error(contributionRefusalOf(answer) ?? reasonOf(answer));
    // Reason and dates are not passed, which empties those left by an earlier round.
    updateTemplateSubmissionState(template.id, {
      cloudTemplateId: numberOf(data.cloud_template_id),
      status: textOf(data.submission_status) || 'pending',
    });
    return ok ? { ok, data, compressed } : { ok, data, error: '该模板已投稿，请等待审核或刷新状态' };
  });
}

export function syncCreativeTemplateSubmissionStatus(templateIds: string[]): Promise<CloudActionResult> {
  return toResult(async () => {
    if (!getCloudToken()) throw new Error('未登录云端账号');
    // Trimmed before the set compares them, so ' a' and 'a' count once. Empty ids go before the
    // cut and take no place among the hundred.
    const distinct = new Set(listOf(templateIds).map((id) => textOf(id).trim()));
    const ids = [...distinct].filter(Boolean).slice(0, MAX_STATUS_IDS);
    // Nothing to ask, so no request is sent. The login is checked earlier, and an empty list
    // without one still fails.
    if (!ids.length) return { ok: true, items: [] };

    const request = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify({ ids }) };
    const answer = await askCloud(`${PATH}/status-batch`, request, '创意模板投稿状态 401');
    if (!answer.ok) throw new Error(reasonOf(answer));
    const items = listOf(answer.data.items);
    // Each item finds its row by the local id it carries; an id that matches no row changes
    // nothing.
    for (const item of items.map(membersOf)) {
      updateTemplateSubmissionState(textOf(item.local_template_id), {
        cloudTemplateId: numberOf(item.cloud_template_id),
        status: textOf(item.submission_status),
        rejectReason: textOf(item.reject_reason),
        reviewedAt: textOf(item.reviewed_at),
        publishedAt: textOf(item.published_at),
      });
    }
    return { ok: true, items };
  });
}

export function withdrawCreativeTemplateSubmission(templateId: string): Promise<CloudActionResult> {
  return toResult(async () => {
    if (!getCloudToken()) throw new Error('未登录云端账号');
    const { id } = requireTemplate(templateId);
    // Encoded, so that a slash in an id stays within its part of the path.
    const answer = await askCloud(`${PATH}/${encodeURIComponent(id)}/submit`, { method: 'DELETE' }, '创意模板撤回 401');
    if (!answer.ok) throw new Error(reasonOf(answer));
    // Written after the cloud has agreed, so a failed request leaves the stored state alone. The
    // cloud's id is not passed and therefore stays.
    updateTemplateSubmissionState(id, { status: 'withdrawn' });
    return { ok: true, data: answer.data };
  });
}
