// Fixed rules for the free text that goes into a plan and comes out of it. In each list, the order is part of the rule.

/** Each is removed wherever it stands, one after the other: a short word breaks up a later one that contains it. */
const GENERIC_WORDS = `
  根据 参考图 上游图片 图片节点 前置图片 生成 制作 创建 输出 用户 如果 比如 例如 请 帮我 帮 我 的 了 和 与 及 为
  是 在 中 里 按 用 从 对 将 把 给 一套 一组 系列 产品 商品 主体 主图 详情图 长图 分镜 图文 批量 方案 工作流
  画布 自动 展开 参考 图片 张 需要 要求 风格 一致 统一 质感 卖点 使用场景 场景 突出 保持 高端 简洁 专业 电商 商业
  白底 背景 比例 竖图 横图 高清 清晰 核心 多张 不同 角度 实景 分别 材质 等`
  .trim()
  .split(/\s+/);

/** What stands in a demand where the user is to write the product */
const PLACEHOLDER = /[XxＸｘ]{2,}/g;
const NUMERALS = /[0-9０-９一二三四五六七八九十百千万]+/g;
const PUNCTUATION = /[，。！？、；：:,.!?;()[\]（）【】"'“”‘’\s]/g;

type Step = string | RegExp | [pattern: RegExp, replacement: string];

/** A step without a replacement removes. */
function rewrite(text: string, steps: Step[]): string {
  return steps.reduce<string>((rest, step) => {
    if (typeof step === 'string') return rest.replaceAll(step, '');
    return Array.isArray(step) ? rest.replace(...step) : rest.replace(step, '');
  }, text);
}

/** Whether anything is left of a demand without the words that every demand has */
export function hasSpecificProductHint(demand: string): boolean {
  return rewrite(demand, [PLACEHOLDER, NUMERALS, PUNCTUATION, ...GENERIC_WORDS]).length >= 2;
}

const PRODUCT_STEPS: Step[] = [
  '**',
  /^[-\s]+/,
  /^这是\s*/,
  /产品[。.]?$/,
  /^(?:疑似|可能是|大概是|看起来像|应该是)\s*/,
  /^(?:一款|一台|一部|一个|一种|一组|一件|两部|两台|多个|多部|数个|若干)\s*/,
  PLACEHOLDER,
  /[。；;\n，,].*/s,
  /外观(?:类似|像|接近).*/,
  /并排|并列|排列|展示|陈列|摆放|正面|背面|侧面|左侧|右侧|屏幕|画面|图片|照片|主体/g,
  [/智能手机.*手机/, '智能手机'],
  /[：:，,。；;、]/g,
];

const compactQuickInput = (text: string) => text.replace(/\s+/g, ' ').trim();

function cleanRecognitionProductSummaryValue(value: string): string {
  const product = rewrite(compactQuickInput(value), PRODUCT_STEPS).trim();
  const isUsable = product.length >= 2 && product.length <= 12 && product !== '不确定' && product !== '无法确定';
  return isUsable ? product : '';
}

/** The line with which a recognition ends, cleaned; "" when it names no product. Only the first such line counts. */
export function extractRecognitionProductSummaryField(recognition: string): string {
  const line = /^(?:[^\S\n]|-)*产品总结[^\S\n]*[：:][^\S\n]*(\S.*)$/m.exec(rewrite(recognition, ['\r', '**']));
  const said = line?.[1]?.trim() ?? '';
  const product = /^这是.*产品[。.]?$/.test(said) && cleanRecognitionProductSummaryValue(said);
  return product ? `产品总结：这是${product}产品。` : '';
}

export function extractRecognitionProductType(field: string): string {
  return cleanRecognitionProductSummaryValue(/这是(.*)产品[。.]?$/.exec(field)?.[1] ?? '');
}

/** Labels of the request and sentences of the default demand, as models copy them into their prompts */
const PROMPT_STEPS: Step[] = [
  '\r',
  [/\n+/g, '。'],
  /识图节点产品总结字段\s*[：:]?/g,
  /产品总结\s*[：:]\s*这是[^。.!！？]*产品[。.]?/g,
  /内部产品上下文\s*(?:[（(][^）)]*[）)])?\s*[：:]?/g,
  /参考图产品类型\s*[：:]/g,
  /参考图产品信息\s*[：:][^。.!！？]*[。.]?/g,
  /参考图识别信息\s*[：:][^。.!！？]*[。.]?/g,
  /用户需求补充\s*[：:][^。.!！？]*[。.]?/g,
  /用户需求与上游文本\s*[：:]?/g,
  /根据参考图，(?:产品是[^，。]*，)?生成一套产品的多张(?:电商)?主图，展现产品的不同角度和不同场景的实景。?/g,
  /多张(?:电商)?详情图，分别(?:使用图文的形式)?突出(?:产品的)?材质质感、卖点和使用场景等。?/g,
];

export function cleanFinalQuickPrompt(prompt: string, fallback: string): string {
  const sentences = rewrite(prompt, PROMPT_STEPS).split('。');
  const kept = sentences.map((sentence) => sentence.trim()).filter(Boolean);
  return kept.join('。') || fallback;
}
