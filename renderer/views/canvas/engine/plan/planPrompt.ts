// What the text model is asked for a plan. It sees no picture, and of a recognition only the product's type.
import { MODE_LABELS, type QuickSettings } from './settings';

/**
 * normalizeQuickPlan reads groups, type, styleAnchor, items, title and prompt from the reply, so
 * these keys have to stay as they are there. The written name and useReferenceImages are ignored:
 * buildPlan takes both from the group kind and the settings.
 */
const TASK = [
  '你是资深电商视觉编排和 AI 图像生成提示词工程师。',
  '任务：把用户需求拆成可在画布中执行的图片生成方案。',
  '只输出 JSON 对象，不要 Markdown 代码块、不要解释文字。',
  '固定结构：{"groups":[{"name":"...","type":"main|detail|general","styleAnchor":"...","items":[{"title":"...","prompt":"...","useReferenceImages":true}]}]}',
  'prompt 必须是完整中文生图提示词，可以直接给图像生成模型使用。',
  'styleAnchor 是同组所有图片共用的一致性约束；每条 prompt 都要体现该组 styleAnchor。',
  '用户需求和内部产品上下文只用于理解如何编排与设计提示词，不要把“产品总结”“用户需求补充”“用户需求与上游文本”“内部产品上下文”等字段名或整段原文复制进 prompt。',
];
const WITH_PRODUCT_TYPE =
  '已连接参考图，并提供了内部产品类型。必须围绕该产品类型设计所有主图和详情图，避免输出“产品主体”这类通用占位描述；不得引用识图结果中的其他内容。';
const WITH_UNSEEN_REFERENCES =
  '已连接参考图，但你不能看到图片内容。不要根据参考图猜测产品名称、品类、颜色、形状或材质；只有用户文本明确写出的产品信息才能写进 prompt。';
const WITHOUT_REFERENCES = '未连接参考图。不要声称已参考图片。';
const ABOUT_RECOGNITION = '如果没有内部产品类型，完全忽略识图结果；最终 prompt 不要出现额外的识图说明文案。';
const PRODUCT_RULES = [
  '商品图要求：根据用户需求和参考图编排主图与详情图；参考图只用于保持产品主体外观、结构、颜色、材质、比例和关键细节一致，不覆盖用户指定风格。',
  '主图组默认用于从多种层面展示产品。',
  '详情图组默认以详细的图文结合的电商详情表达为主。',
];
const SERIES_RULE = '同一组图片应保持统一视觉语言，但每张图的主体表达、构图或信息重点必须有差异。';
const LENGTH_RULE = '每条 prompt 不超过 300 字，避免空泛词，不要输出尺寸字段。';

/**
 * With references, an empty productType selects the rule against guessing the product, and a
 * filled one the rule to design around it. Without references, neither is sent, only the statement
 * that none is connected.
 */
export function buildQuickPlanPrompt(settings: QuickSettings, demand: string, productType: string) {
  const { mode, count, mainCount, detailCount, usesReferences } = settings;
  const isProduct = mode === 'product_workflow';
  const aboutReferences = [productType ? WITH_PRODUCT_TYPE : WITH_UNSEEN_REFERENCES, ABOUT_RECOGNITION];
  const system = [
    ...TASK,
    ...(usesReferences ? aboutReferences : [WITHOUT_REFERENCES]),
    ...(isProduct ? PRODUCT_RULES : [SERIES_RULE]),
    LENGTH_RULE,
  ];
  // Labels such as "用户需求与上游文本" are also patterns in PROMPT_STEPS of textRules.ts, which cuts them
  // out where a model copies them. Reword one only together with its pattern, or it can end up in
  // a picture's prompt.
  const user = [
    `模式：${MODE_LABELS[mode]}`,
    isProduct
      ? `请生成 2 个分组：主图 main 共 ${mainCount} 张；详情图 detail 共 ${detailCount} 张。`
      : `请生成 1 个 general 分组，共 ${count} 张。`,
    '',
    '用户需求与上游文本：',
    demand,
    productType && `\n内部产品上下文（仅用于提示词设计，不要原样输出字段）：\n参考图产品类型：${productType}`,
    '',
    '只输出符合结构的 JSON。',
  ];
  return { system: system.join('\n'), user: user.join('\n') };
}
