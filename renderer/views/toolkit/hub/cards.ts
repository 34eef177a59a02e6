/*
 * Describes the cards of the toolkit's start page as plain data: their text, icon, category and
 * what a click leads to. The `type` of a card's action decides its way: straight to a route, or
 * through the picture picker to the editor, a tool page or the generation page. useCardPick reads
 * these actions and enforces their limits, so a new card of an existing kind needs only an entry
 * here. HERO_CARDS and TOOL_CARDS hold the entries, and CATEGORY_TABS names the groups that the
 * tool cards fall into.
 */
import {
  Box,
  CircleQuestionMark,
  CircleUserRound,
  Copy,
  Eraser,
  Expand,
  Eye,
  Flag,
  Grid3x3,
  Image,
  Layers,
  LayoutGrid,
  MessageSquareText,
  PencilLine,
  PersonStanding,
  Proportions,
  Rows3,
  Scan,
  ScanSearch,
  Scissors,
  Shirt,
  Smile,
  Sparkles,
  SquareUserRound,
  Upload,
  UserRound,
} from 'lucide-vue-next';
import type { Component } from 'vue';

/**
 * For pages that work on the pictures themselves. The chosen paths are handed over before
 * `toolRoute` is opened, so the route carries no parameters. The limits are applied twice: in the
 * picker's hint and again to the actual selection.
 */
export interface ToolAction {
  type: 'pick-then-tool';
  toolRoute: string;
  /**
   * Left out, the picker is opened for a single picture, as for the `slice` card.
   */
  multiple?: boolean;
  /**
   * Counts as 1 when left out. A smaller selection is refused with a warning and nothing opens.
   */
  minImages?: number;
  /**
   * No limit when left out. A larger selection is not refused but cut: with 9, a choice of 12
   * keeps the first 9.
   */
  maxImages?: number;
}

/**
 * For cards that send one photo to the generation page along with a prompt. Only the first chosen
 * path is used, and it is loaded before the page opens. For the cards with a composer, the choices
 * made there are passed on with this action.
 */
export interface GenerationAction {
  type: 'pick-then-gen';
  /**
   * May contain a gap for the user to fill, such as [请描述新背景] in `change-bg`.
   */
  presetPrompt: string;
  /**
   * A ratio, width first, such as '2:3'. `expand-image` sets neither this nor `autoSize`.
   */
  presetSize?: string;
  /** The size follows the photo, whatever `presetSize` says. */
  autoSize?: boolean;
}

export interface ToolkitCard {
  /**
   * More than a key: useCardPick looks it up among its composers. Renaming `id-photo`,
   * `ai-outfit-change`, `ai-pose-change` or `style-transfer` here alone would make a click skip
   * the dialog and go straight to the picker.
   */
  id: string;
  label: string;
  icon: Component;
  /**
   * Apart from 'hero', each value matches a tab in CATEGORY_TABS. A card has one category, so it
   * cannot belong to two tabs.
   */
  category: 'hero' | 'recommend' | 'ai-enhance' | 'ecommerce' | 'tool';
  /** Hero cards alone have a description and a call to action. */
  desc?: string;
  cta?: string;
  /**
   * A short remark such as 可批量, for display only: whether several pictures may be chosen depends
   * on the action's `multiple`.
   */
  badge?: string;
  /**
   * The union is told apart by `type`. A further type would need a branch in onImagesSelected;
   * without one, a click would open the picker for a single picture and the selection would then
   * lead nowhere. For 'pick-then-edit', `tool` and `template` are passed on in the editor's query.
   */
  action:
    | { type: 'direct-route'; path: string }
    | { type: 'pick-then-edit'; tool?: string; template?: string }
    | ToolAction
    | GenerationAction;
}

/**
 * The first two open their pages without a picture. The editor card asks for one first and names
 * no tool, so the editor is opened with the picture alone.
 */
export const HERO_CARDS: ToolkitCard[] = [
  {
    id: 'ai-gen-agent',
    label: 'AI 生图',
    desc: '描述你想要的图片，AI 帮你画',
    cta: '去生成图片',
    icon: Sparkles,
    category: 'hero',
    action: { type: 'direct-route', path: '/image-gen' },
  },
  {
    id: 'batch-gen',
    label: '批量生图',
    desc: '一次提交多组提示词，批量产出',
    cta: '去批量生图',
    icon: Rows3,
    category: 'hero',
    action: { type: 'direct-route', path: '/batch-gen' },
  },
  {
    id: 'photo-editor',
    label: '图片编辑',
    desc: '裁剪、涂抹、修图，AI 辅助编辑',
    cta: '去编辑图片',
    icon: PencilLine,
    category: 'hero',
    action: { type: 'pick-then-edit' },
  },
];

/**
 * The entries are not grouped: `gif-maker` follows the 'ai-enhance' cards and `avatar-portrait`, a
 * 'recommend' card, comes last, so a tab's cards have to be found by category and not by position.
 * Where `presetSize` and `autoSize` are both set, as for `product-shot` and `avatar-portrait`, the
 * photo's size counts; `id-photo` is the one card whose preset size stands alone. Cards may share
 * an action: `ai-erase` and `remove-watermark` open the editor in the same way.
 */
export const TOOL_CARDS: ToolkitCard[] = [
  {
    id: 'ai-erase',
    label: 'AI 消除',
    icon: Eraser,
    category: 'recommend',
    action: { type: 'pick-then-edit', tool: 'inpaint', template: 'remove' },
  },
  {
    id: 'ai-clear',
    label: 'AI 变清晰',
    icon: CircleQuestionMark,
    category: 'recommend',
    action: {
      type: 'pick-then-gen',
      autoSize: true,
      presetPrompt: '提升图片质量：锐化细节、去噪点、提高清晰度与分辨率，写实摄影质感，保留原图构图与颜色。',
    },
  },
  {
    id: 'id-photo',
    label: 'AI 证件照',
    icon: SquareUserRound,
    category: 'recommend',
    action: {
      type: 'pick-then-gen',
      presetSize: '2:3',
      presetPrompt: '专业证件照：纯白底色、正装、表情自然、正面证件照构图、干净的棚拍光、面部焦点清晰。',
    },
  },
  {
    id: 'ai-outfit-change',
    label: 'AI 换装',
    icon: Shirt,
    category: 'recommend',
    action: {
      type: 'pick-then-gen',
      autoSize: true,
      presetPrompt: '将照片中人物身上的服装替换为得体服装。严格保留人物的脸部五官、肤色、发型、姿势与背景。',
    },
  },
  {
    id: 'ai-pose-change',
    label: 'AI 换姿势',
    icon: PersonStanding,
    category: 'recommend',
    action: {
      type: 'pick-then-gen',
      autoSize: true,
      presetPrompt: '将照片中人物的姿势调整为更自然得体的姿势。严格保留人物的脸部五官、肤色、服装、发型与背景。',
    },
  },
  {
    id: 'style-transfer',
    label: '风格迁移',
    icon: LayoutGrid,
    category: 'recommend',
    action: {
      type: 'pick-then-gen',
      autoSize: true,
      presetPrompt: '将第一张参考图的视觉风格迁移到第二张参考图上，保留第二张图的主体、构图和结构。',
    },
  },
  {
    id: 'product-shot',
    label: '电商白底图',
    icon: Box,
    category: 'recommend',
    action: {
      type: 'pick-then-gen',
      presetSize: '1:1',
      autoSize: true,
      presetPrompt:
        '产品电商照片：纯白底 (#FFFFFF)、产品下方柔和阴影、产品焦点清晰、干净的棚拍光线、无其他干扰物品、主体独立。',
    },
  },
  {
    id: 'collage',
    label: '拼图拼接',
    icon: Grid3x3,
    category: 'recommend',
    action: { type: 'pick-then-tool', toolRoute: '/image-toolkit/collage', minImages: 2, maxImages: 9, multiple: true },
  },
  {
    id: 'replace-text',
    label: '无痕改字',
    icon: MessageSquareText,
    category: 'recommend',
    action: { type: 'pick-then-edit', tool: 'inpaint', template: 'replace' },
  },
  {
    id: 'remove-watermark',
    label: '图片去水印',
    icon: Eye,
    category: 'recommend',
    action: { type: 'pick-then-edit', tool: 'inpaint', template: 'remove' },
  },
  {
    id: 'sticker',
    label: '贴图',
    icon: Smile,
    category: 'recommend',
    action: { type: 'pick-then-edit', tool: 'sticker' },
  },
  {
    id: 'add-watermark',
    label: '加水印',
    icon: Copy,
    category: 'recommend',
    badge: '可批量',
    action: { type: 'pick-then-tool', toolRoute: '/image-toolkit/watermark', minImages: 1, multiple: true },
  },
  {
    id: 'format-convert',
    label: '格式转换',
    icon: ScanSearch,
    category: 'tool',
    badge: '可批量',
    action: { type: 'pick-then-tool', toolRoute: '/image-toolkit/format-convert', minImages: 1, multiple: true },
  },
  {
    id: 'compress',
    label: '图片压缩',
    icon: Upload,
    category: 'tool',
    badge: '可批量',
    action: { type: 'pick-then-tool', toolRoute: '/image-toolkit/compress', minImages: 1, multiple: true },
  },
  {
    id: 'resize',
    label: '改尺寸/比例',
    icon: Proportions,
    category: 'tool',
    action: { type: 'pick-then-edit', tool: 'crop' },
  },
  {
    id: 'image-corner',
    label: '图片边角',
    icon: Scan,
    category: 'tool',
    action: { type: 'pick-then-edit', tool: 'corner' },
  },
  {
    id: 'change-bg',
    label: 'AI 换背景',
    icon: Image,
    category: 'ecommerce',
    badge: '商品图',
    action: {
      type: 'pick-then-gen',
      autoSize: true,
      presetPrompt: '替换背景为：[请描述新背景]。主体、主体上的光线与构图保持不变，阴影与色调自然过渡。',
    },
  },
  {
    id: 'expand-image',
    label: 'AI 扩图',
    icon: Expand,
    category: 'ai-enhance',
    action: {
      type: 'pick-then-gen',
      presetPrompt: '向外扩充画面（outpainting），保持原图风格、构图与光线一致，生成无缝自然的场景延伸。',
    },
  },
  {
    id: 'super-portrait',
    label: 'AI 超清人像',
    icon: UserRound,
    category: 'ai-enhance',
    action: {
      type: 'pick-then-gen',
      autoSize: true,
      presetPrompt:
        '人像超清增强：面部细节锐化、肤质自然优化、去噪点、专业人像修图、自然光线、高分辨率写实质感。保留原人面部特征与身份。',
    },
  },
  {
    id: 'old-photo-restore',
    label: '老照片修复',
    icon: Flag,
    category: 'ai-enhance',
    action: {
      type: 'pick-then-gen',
      autoSize: true,
      presetPrompt:
        '修复老照片：去除划痕、修补破损、去噪点；黑白照可自然上色；增强清晰度与细节。保留原始构图、人物面部及历史原貌。',
    },
  },
  {
    id: 'gif-maker',
    label: 'GIF 制作',
    icon: Layers,
    category: 'tool',
    action: { type: 'pick-then-tool', toolRoute: '/image-toolkit/gif', minImages: 2, maxImages: 30, multiple: true },
  },
  {
    id: 'slice',
    label: '切图',
    icon: Scissors,
    category: 'tool',
    action: { type: 'pick-then-tool', toolRoute: '/image-toolkit/slice' },
  },
  {
    id: 'avatar-portrait',
    label: '形象照',
    icon: CircleUserRound,
    category: 'recommend',
    action: {
      type: 'pick-then-gen',
      presetSize: '3:4',
      autoSize: true,
      presetPrompt:
        '专业形象照：棚拍光线、面部焦点清晰、商务装扮、干净中性背景、自信表情、杂志级摄影质感。保留原人面部特征与身份。',
    },
  },
];

/**
 * Each `value` has to equal a card category. 'hero' has no tab, since those cards are kept in
 * their own list. 'ecommerce' covers just `change-bg`; `product-shot` is filed under 'recommend'.
 */
export const CATEGORY_TABS = [
  { value: 'recommend', label: '推荐' },
  { value: 'ai-enhance', label: 'AI 增强' },
  { value: 'ecommerce', label: '电商作图' },
  { value: 'tool', label: '高效办公' },
];
