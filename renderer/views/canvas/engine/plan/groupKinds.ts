// The kinds of groups that a plan can have, with all the words that are used where no model gives any.

export type GroupType = 'main' | 'detail' | 'general';

/**
 * One kind of group, with two separate sets of words: filler completes what a model left out,
 * local stands in for the model altogether.
 */
export interface GroupKind {
  /**
   * Not unique to a kind: BATCH and STORY are both general. The layout on the canvas picks the
   * picture size by it, so these two share one setting.
   */
  type: GroupType;
  name: string;
  subject: string;
  /** For the gaps in a model's plan */
  filler: { title: string; styleAnchor: string; style: string; focus(number: number): string };
  /** For a plan without a model. The pictures take the focuses in turn. */
  local: { title: string; styleAnchor: string; focuses: string[] };
}

/**
 * Serves MAIN twice, as the style of its filler and as the style anchor of its local plan, so an
 * edit changes both.
 */
const MAIN_STYLE = '统一商业摄影风格，背景简洁高级，光影柔和，主体清晰，系列画面保持一致';
const GENERAL_STYLE = '统一视觉风格、色彩、光影和构图品质，同组图片保持系列感';

/**
 * Its filler anchor also asks that the product match the reference picture, which the anchor of
 * the local plan does not mention.
 */
export const MAIN: GroupKind = {
  type: 'main',
  name: '主图',
  subject: '产品主体',
  filler: {
    title: '主图',
    styleAnchor: '统一商业摄影风格，产品外观与参考图一致，背景简洁高级，光影柔和，质感清晰',
    style: MAIN_STYLE,
    // The number goes into the sentence as an ordinal, so it has to count from 1: focus(2) asks
    // for 第 2 张.
    focus: (number) => `生成第 ${number} 张电商主图，构图与其他主图有明显差异`,
  },
  local: {
    title: '主图',
    styleAnchor: MAIN_STYLE,
    focuses: [
      '主视觉首图，主体居中或黄金构图，突出整体质感和清晰轮廓',
      '不同角度的商业棚拍主图，强化光影层次和材质细节',
      '生活化使用场景主图，氛围自然，突出产品价值和场景代入感',
      '核心卖点氛围主图，通过道具、光线和留白突出高级感',
      '组合陈列主图，主体稳定清晰，画面秩序感强',
      '细节角度主图，强调局部质感和精致工艺',
      '包装或配件展示主图，保持干净背景和统一调性',
      '平台首图风格主图，主体醒目，背景克制，适合电商列表',
    ],
  },
};

/**
 * Its type matters beyond the words: when the settings chain details, the layout connects each
 * detail image to the one before it.
 */
export const DETAIL: GroupKind = {
  type: 'detail',
  name: '详情图',
  subject: '产品主体',
  filler: {
    title: '详情图',
    styleAnchor: '图文结合的电商详情表达，产品外观与主图一致，版式简洁清晰',
    style: '图文结合的电商详情表达，版式简洁清晰，信息层级明确',
    focus: (number) => `生成第 ${number} 张详情图，清晰展示一个核心卖点或功能细节`,
  },
  local: {
    title: '详情图',
    styleAnchor: '图文结合的电商详情表达，版式干净，信息层级清楚，系列感一致',
    focuses: [
      '图文结合的核心卖点详情图，围绕一个卖点组织画面与简洁信息层级',
      '材质质感详情图，以图文结合形式突出局部纹理、边缘、接口或工艺质感',
      '结构功能详情图，用干净版式展示关键部位和使用价值',
      '使用流程或场景详情图，画面清晰易懂，适合详情页浏览',
      '场景价值详情图，突出使用感受和购买理由',
      '对比优势详情图，版式克制，重点明确',
      '包装配件详情图，展示包装、配件或关键信息层级',
      '系列调性延展详情图，强化统一色彩、光影和页面节奏',
    ],
  },
};

/**
 * Speaks of a subject rather than a product, and uses one style text for all three style fields.
 */
export const BATCH: GroupKind = {
  type: 'general',
  name: '批量生图',
  subject: '主体',
  filler: {
    title: '图片',
    styleAnchor: GENERAL_STYLE,
    style: GENERAL_STYLE,
    focus: (number) => `生成第 ${number} 张图片方案，保持同组风格一致，同时在构图、场景或卖点上与其他图片形成差异`,
  },
  local: {
    title: '图片',
    styleAnchor: GENERAL_STYLE,
    focuses: [
      '基础主视觉方案，主体清晰，背景简洁，适合作为首图',
      '场景化方案，强调氛围、使用价值和视觉代入感',
      '细节质感方案，突出局部特征、光影和材质表现',
      '差异构图方案，保持同一风格但改变角度、景别和空间关系',
    ],
  },
};

/**
 * Takes type, subject and the whole filler from BATCH, so gaps in a model's storyboard are filled
 * with the batch wording, and a change there shows here too. Its focuses name the first to the
 * fourth picture and build on each other, so their order must stay.
 */
export const STORY: GroupKind = {
  ...BATCH,
  name: '图文分镜',
  local: {
    title: '分镜',
    styleAnchor: '统一图文分镜视觉语言，画面连贯，构图清晰，节奏有层次',
    focuses: [
      '第一张分镜建立主题和氛围，主体清晰，画面有开场感',
      '第二张分镜展示核心动作、卖点或关键变化，信息更聚焦',
      '第三张分镜转入使用场景或价值表达，增强代入感',
      '第四张分镜形成收束画面，适合作为系列结尾或传播主视觉',
    ],
  },
};
