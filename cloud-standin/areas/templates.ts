// Creative templates: the public list, and submissions with their review.
import type {
  CloudSubmissionStatusItem,
  CloudTemplateCategory,
  CloudTemplateVariable,
  PublishedTemplate,
  SubmissionStatus,
} from '#common/cloud/templates';
import type { Account } from '../accounts';
import { drawnPath } from '../files/addresses';
import { keepUpload } from '../files/files';
import { parseJson } from '../http/body';
import type { Call, Routes } from '../http/call';
import { readControl } from '../http/controlFields';
import { Refusal } from '../http/errors';
import { badField, isFile, isText, listOf, oneOf, optional, readFields, type UploadedFile } from '../http/fields';
import { matches, pageOf } from '../http/lists';
import { newId } from '../ids';
import type { Seed } from '../state';
import { accountOf } from './signIn';

const MAX_PICTURE_MB = 8;
/**
 * The refusal in submitTemplate spells this number out in its text, so the two have to change
 * together.
 */
const MAX_REFERENCES = 8;
const MAX_IDS = 100;
/**
 * Two more than the 24 rows that listTemplates passes to pageOf, so the unfiltered demo list
 * doesn't fit on one page of that size.
 */
const TEMPLATE_COUNT = 26;

/**
 * What the cloud remembers of a submission: the status item that the client sees, plus its owner
 * and the full template. listSubmissions strips account and template by name before it answers, so
 * another internal field added here must be stripped there as well.
 */
export interface Submission extends CloudSubmissionStatusItem {
  account: Account;
  template: PublishedTemplate;
}

type Variable = Pick<CloudTemplateVariable, 'key' | 'label' | 'type' | 'placeholder'> & Partial<CloudTemplateVariable>;

/**
 * The given fields are spread last and win over the defaults. A variable is therefore required,
 * with an empty default and no options, unless the draft says otherwise.
 */
function variable(fields: Variable): CloudTemplateVariable {
  return { required: true, default: '', options: [], ...fields };
}

/**
 * The part of a template that is written by hand; seedTemplates adds the id, names, pictures,
 * order and time.
 */
type Draft = Pick<
  PublishedTemplate,
  'category_id' | 'title' | 'description' | 'default_size' | 'requires_ref_image' | 'prompt_template' | 'variables'
>;

const DRAFTS: Draft[] = [
  {
    category_id: 1,
    title: '商品主图',
    description: '上传商品照片，换上干净的场景，适合店铺首图',
    default_size: '1:1',
    requires_ref_image: true,
    prompt_template:
      '以参考图中的{{product}}为唯一主体，外观、颜色与材质保持不变，置于{{background}}中央，柔和的侧光，自然投影，商业摄影质感，画面干净，留出标题空间',
    variables: [
      variable({ key: 'product', label: '商品名称', type: 'text', placeholder: '例如：陶瓷马克杯' }),
      variable({
        key: 'background',
        label: '背景',
        type: 'select',
        placeholder: '',
        default: '纯白摄影棚',
        options: ['纯白摄影棚', '原木桌面', '大理石台面', '绿植窗边'],
      }),
    ],
  },
  {
    category_id: 2,
    title: '节日海报',
    description: '填写节日和标语，得到一张节日宣传海报',
    default_size: '3:4',
    requires_ref_image: false,
    prompt_template:
      '{{festival}}主题海报，传统纹样与现代平面设计结合，暖色调，层次分明的剪纸效果，画面上方醒目排列文字“{{slogan}}”，四周留白，喜庆而不拥挤',
    variables: [
      variable({ key: 'festival', label: '节日', type: 'text', placeholder: '例如：中秋节', default: '中秋节' }),
      variable({ key: 'slogan', label: '标语', type: 'textarea', placeholder: '海报上的文字', default: '月圆人团圆' }),
    ],
  },
  {
    category_id: 3,
    title: '职业形象照',
    description: '用一张日常照片生成正式的职业形象照',
    default_size: '3:4',
    requires_ref_image: true,
    prompt_template:
      '将参考图中的人物拍成职业形象照，五官与发型保持一致，身穿{{outfit}}，半身构图，目光自然看向镜头，浅灰渐变背景，柔和的伦勃朗光，皮肤质感真实',
    variables: [
      variable({
        key: 'outfit',
        label: '着装',
        type: 'select',
        placeholder: '',
        default: '深色西装',
        options: ['深色西装', '白色衬衫', '针织开衫', '医生白大褂'],
      }),
    ],
  },
  {
    category_id: 2,
    title: '绘本插画',
    description: '选择画面元素，生成一页温暖的儿童绘本',
    default_size: '4:3',
    requires_ref_image: false,
    prompt_template:
      '儿童绘本插画，画面中有{{elements}}，水彩晕染，柔和的粉彩色调，圆润可爱的造型，纸张纹理，温暖治愈的氛围',
    variables: [
      variable({
        key: 'elements',
        label: '画面元素',
        type: 'multi_select',
        placeholder: '',
        default: ['小兔子', '蘑菇屋'],
        options: ['小兔子', '蘑菇屋', '热气球', '星空', '小溪'],
      }),
    ],
  },
];

/** A cover in the shape of the ratio. */
function coverOf(title: string, ratio: string): string {
  // The longer side becomes 640 pixels and the other follows the ratio. For "3:4" the unit is 640
  // / 4 = 160, which gives 480 by 640; "1:1" gives 640 by 640. An empty ratio would yield a width
  // of 0, which is why submitTemplate passes "1:1" in its place.
  const [width = 1, height = 1] = ratio.split(':').map(Number);
  const unit = 640 / Math.max(width, height);
  return drawnPath(title, Math.round(width * unit), Math.round(height * unit));
}

export function seedTemplates(seed: Seed): {
  template_categories: CloudTemplateCategory[];
  templates: PublishedTemplate[];
} {
  // The empty seed has no categories either, so submitTemplate refuses every category_id there
  // until some are set.
  if (seed === 'empty') return { template_categories: [], templates: [] };
  const categories = [
    { id: 1, name: '电商', description: '商品图与店铺素材', sort_order: 1 },
    { id: 2, name: '海报', description: '活动宣传与插画', sort_order: 2 },
    { id: 3, name: '人像', description: '形象照与写真', sort_order: 3 },
  ];
  // The four drafts are repeated in turn until the count is reached. Index 5 takes draft 5 % 4 = 1
  // in round 1, so it becomes "节日海报 2" with id 6; round 0 keeps the plain title. Each template is
  // dated one day before the one ahead of it, so the list runs from newest to oldest.
  const templates = Array.from({ length: TEMPLATE_COUNT }, (_, index): PublishedTemplate => {
    const draft = DRAFTS[index % DRAFTS.length] as Draft;
    const round = Math.floor(index / DRAFTS.length);
    const title = round ? `${draft.title} ${round + 1}` : draft.title;
    return {
      ...draft,
      id: index + 1,
      title,
      category_name: categories.find(({ id }) => id === draft.category_id)?.name ?? '',
      cover_image: coverOf(title, draft.default_size),
      example_ref_images: draft.requires_ref_image ? [drawnPath(`${title}参考图`, 512, 512)] : [],
      sort_order: index + 1,
      updated_at: new Date(Date.now() - index * 24 * 3600 * 1000).toISOString(),
    };
  });
  return { template_categories: categories, templates };
}

function listTemplates(call: Call): object {
  const { query, state } = call;
  const category = query.get('category_id');
  // A missing or empty category_id lets every category through; otherwise the text is turned into
  // a number, because the ids are numbers. Both conditions must hold. Of the demo templates,
  // category 2 has 13, as two of the four drafts belong to it.
  const found = state.data.templates.filter(
    (template) =>
      (!category || template.category_id === Number(category)) &&
      matches(query.get('search'), template.title, template.description),
  );
  // Filtering comes before paging, so that the pages are cut from the matches alone. Only the rows
  // of the page then get their addresses.
  const { rows, total, page, perPage } = pageOf(call, found, 24);
  return { items: call.withAddresses(rows), total, current_page: page, per_page: perPage };
}

function getTemplate(call: Call, id: string): object {
  // An id that isn't a number becomes NaN, which equals nothing, and so ends in the same 404 as an
  // unknown one.
  const template = call.state.data.templates.find((one) => one.id === Number(id));
  if (!template) throw new Refusal(404, '模板不存在');
  return call.withAddresses(template);
}

/** The signed-in account, when it may contribute to the public lists. */
export function contributorOf(call: Call): Account {
  // An account without the right gets a 403. submitTemplate and withdraw go through here, while
  // listSubmissions asks only for the account, so the states stay readable after the right is
  // taken away.
  const account = accountOf(call);
  if (!account.rights.inspiration_uploader) throw new Refusal(403, '当前账号未开启灵感投稿权限');
  return account;
}

/**
 * Local ids are chosen by the client and count only within one account, so two accounts may use
 * the same one. Accounts are compared as objects: a copy of an account would find nothing.
 */
function findSubmission(call: Call, account: Account, localId: string): Submission | undefined {
  return call.state.submissions.find((one) => one.account === account && one.local_template_id === localId);
}

async function submitTemplate(call: Call): Promise<object> {
  const account = contributorOf(call);
  // Object.fromEntries keeps only the last value of a repeated name. That is enough for the single
  // fields below, but the reference pictures share one name and are read with getAll.
  const form = call.form(MAX_PICTURE_MB);
  const fields = readFields(Object.fromEntries(form), {
    local_template_id: isText,
    category_id: isText,
    title: isText,
    description: isText,
    requires_ref_image: oneOf('1', '0'),
    default_size: isText,
    prompt_template: isText,
    variables: isText,
    source_type: oneOf('manual', 'image', 'inspiration'),
    source_inspiration_id: optional(isText),
    cover_image: optional(isFile),
    source_image: optional(isFile),
  });
  const { state } = call;
  const category = state.data.template_categories.find(({ id }) => id === Number(fields.category_id));
  if (!category) throw badField('category_id', '所选分类不存在');
  if (!fields.title.trim()) throw badField('title', '请填写模板标题');
  const references = form.getAll('example_ref_images[]').filter(isFile);
  if (references.length > MAX_REFERENCES) throw badField('example_ref_images', '参考图最多 8 张');

  // A pending or approved submission blocks another one with the same local id, and the 409
  // carries its id and state for the client. A rejected or withdrawn one may be sent again. This
  // comes before the pictures are kept, so a refused repeat stores none.
  const earlier = findSubmission(call, account, fields.local_template_id);
  if (earlier && ['pending', 'approved'].includes(earlier.submission_status)) {
    const { cloud_template_id, submission_status } = earlier;
    throw new Refusal(409, '该模板已投稿，请勿重复提交', { cloud_template_id, submission_status });
  }
  // The cover is the uploaded one, else the source image, else a drawn picture with the title.
  const keep = (file: UploadedFile) => keepUpload(state.files, file);
  const cover = fields.cover_image ?? fields.source_image;
  // A repeated submission keeps its cloud id, so the client's earlier reference to it stays valid.
  // The template is only stored with the submission here; it enters the public list when review
  // approves it.
  const template: PublishedTemplate = {
    id: earlier?.cloud_template_id ?? newId(),
    category_id: category.id,
    category_name: category.name,
    title: fields.title,
    description: fields.description,
    cover_image: cover ? await keep(cover) : coverOf(fields.title, fields.default_size || '1:1'),
    example_ref_images: await Promise.all(references.map(keep)),
    requires_ref_image: fields.requires_ref_image === '1',
    default_size: fields.default_size,
    prompt_template: fields.prompt_template,
    variables: parseJson(Buffer.from(fields.variables || '[]')) as CloudTemplateVariable[],
    sort_order: 0,
    updated_at: new Date().toISOString(),
  };
  const submission: Submission = {
    account,
    template,
    local_template_id: fields.local_template_id,
    cloud_template_id: template.id,
    submission_status: 'pending',
    reject_reason: '',
  };
  // The new submission takes the place of the earlier one, which keeps at most one per account and
  // local id, as findSubmission expects. Without an earlier one the filter removes nothing.
  state.submissions = [...state.submissions.filter((one) => one !== earlier), submission];
  return { cloud_template_id: template.id, submission_status: submission.submission_status };
}

/** Sets the state of a submission; only approved ones stand in the public list. */
function review(call: Call, submission: Submission, status: SubmissionStatus, reason = ''): void {
  // The template is first taken out of the public list by its cloud id and put back at the front
  // only when approved. Approving twice therefore doesn't list it twice, and any other state
  // removes it. The reason is overwritten each time, so an old rejection doesn't outlive a later
  // approval.
  const { data } = call.state;
  const now = new Date().toISOString();
  const isApproved = status === 'approved';
  submission.submission_status = status;
  submission.reject_reason = reason;
  // Pending and withdrawn clear both times; rejected sets only the review time.
  submission.reviewed_at = status === 'approved' || status === 'rejected' ? now : undefined;
  submission.published_at = isApproved ? now : undefined;
  const others = data.templates.filter(({ id }) => id !== submission.cloud_template_id);
  data.templates = isApproved ? [submission.template, ...others] : others;
}

function listSubmissions(call: Call): { items: CloudSubmissionStatusItem[] } {
  const account = accountOf(call);
  const { ids } = call.fields({ ids: listOf(isText) });
  if (ids.length > MAX_IDS) throw badField('ids', `一次最多查询 ${MAX_IDS} 个模板`);
  // Ids without a submission of this account are left out instead of refused, so the answer can be
  // shorter than the question. The order is that of the ids asked for.
  const found = ids.flatMap((id) => findSubmission(call, account, id) ?? []);
  return { items: found.map(({ account: _account, template: _template, ...item }) => item) };
}

/**
 * Works in any state. Withdrawing an approved submission also takes it out of the public list, and
 * afterwards submitTemplate accepts the same local id again.
 */
function withdraw(call: Call, localId: string): object {
  const submission = findSubmission(call, contributorOf(call), localId);
  if (!submission) throw new Refusal(404, '没有找到该模板的投稿');
  review(call, submission, 'withdrawn');
  return { ok: true };
}

/**
 * Plays the reviewer for tests. No account is involved, so the first submission with this local id
 * is taken, whoever sent it. When reject_reason is left out, review falls back to an empty reason.
 */
function controlSubmission(call: Call, localId: string): object {
  const submission = call.state.submissions.find((one) => one.local_template_id === localId);
  if (!submission) throw new Refusal(404, `There is no submission of "${localId}"`);
  const control = readControl(call.body(), {
    submission_status: oneOf('pending', 'approved', 'rejected', 'withdrawn'),
    reject_reason: optional(isText),
  });
  review(call, submission, control.submission_status, control.reject_reason);
  return { ok: true };
}

/**
 * The three public routes never ask for an account. The last one belongs to the control side and
 * sets what a reviewer would decide.
 */
export const templateRoutes: Routes = {
  'GET /api/public/creative-templates/categories': (call) => ({ data: call.state.data.template_categories }),
  'GET /api/public/creative-templates/list': listTemplates,
  'GET /api/public/creative-templates/{id}': getTemplate,
  'POST /api/client/creative-templates/submit': submitTemplate,
  'POST /api/client/creative-templates/status-batch': listSubmissions,
  'DELETE /api/client/creative-templates/{local_id}/submit': withdraw,
  'POST /_control/submissions/{local_id}': controlSubmission,
};
