/**
 * Composes the prompt that carries the style of a first picture over to a second one. Two tables
 * give the wording for each level of strength and of preservation, and levelOf picks a row by id.
 * composeStyleTransferPrompt puts both rows between fixed sentences and adds the image type and
 * extra wishes only when they hold text.
 */
export const IMAGE_TYPE_PRESETS = ['人像', '头像', '产品图', '室内', '建筑', '风景', '海报', '插画'];

/**
 * The middle level must stay second here and in CONTENT_PRESERVE_OPTIONS, because levelOf falls
 * back to index 1.
 */
export const STYLE_STRENGTH_OPTIONS = [
  { id: 'subtle', label: '轻度', phrase: '轻度迁移第一张图的色彩倾向、光影氛围与质感，内容图整体变化克制' },
  { id: 'balanced', label: '均衡', phrase: '均衡迁移第一张图的色彩、光影、材质、笔触和整体氛围' },
  { id: 'strong', label: '强烈', phrase: '强烈迁移第一张图的视觉风格、材质语言、色彩体系、光影关系和艺术表现方式' },
] as const;

export const CONTENT_PRESERVE_OPTIONS = [
  { id: 'high', label: '高', phrase: '严格保留第二张图的主体身份、构图、轮廓、姿态、空间关系和主要细节' },
  { id: 'balanced', label: '中', phrase: '保留第二张图的主体、构图和主要结构，允许局部细节为适配风格自然调整' },
  { id: 'flexible', label: '低', phrase: '保留第二张图的核心主体与大致构图，允许更多细节随风格重绘' },
] as const;

export interface StyleTransferRequest {
  styleRefDataUri: string;
  imageType?: string;
  /**
   * A plain string, so an id outside the table is allowed and resolves to the balanced level.
   */
  styleStrength: string;
  contentPreserve: string;
  extraPrompt?: string;
}

/** An id that names no level means the middle one. */
export function levelOf(levels: typeof STYLE_STRENGTH_OPTIONS | typeof CONTENT_PRESERVE_OPTIONS, id?: string) {
  return levels.find((level) => level.id === id) ?? levels[1];
}

export function composeStyleTransferPrompt(request: Partial<StyleTransferRequest>) {
  // Answers an array so that blank text spreads to nothing: " 人像 " gives one piece, "输出图片类型：人像。",
  // and " " gives none.
  const optional = (title: string, text = '') => (text.trim() ? [`${title}：${text.trim()}。`] : []);
  return [
    '将第一张参考图的视觉风格迁移到第二张参考图上。',
    '第一张图是风格图，参考其色彩、光影、材质、笔触、质感、氛围和整体美术语言。',
    '第二张图是内容图，以第二张图的主体、构图和空间关系作为输出基础。',
    `${levelOf(STYLE_STRENGTH_OPTIONS, request.styleStrength).phrase}。`,
    `${levelOf(CONTENT_PRESERVE_OPTIONS, request.contentPreserve).phrase}。`,
    ...optional('输出图片类型', request.imageType),
    ...optional('补充要求', request.extraPrompt),
    '不要添加无关元素，不要改变内容图中的核心主体，不要输出拼图或对比图，只输出完成风格迁移后的单张图片。',
  ].join(' ');
}
