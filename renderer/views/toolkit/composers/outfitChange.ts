/*
 * Offers the choices for changing a person's clothes in a photo and composes the prompt from them.
 * A request describes the new outfit in words, or a second picture shows it; the preserve flags
 * add one sentence on what must stay. The item list gives the flags, their defaults and the order
 * of the phrases.
 */
import { type KeepFlags, keepAll, keepSentences } from './keeping';

export const OUTFIT_CATEGORIES = [
  { id: 'formal', label: '正装' },
  { id: 'casual', label: '休闲' },
  { id: 'ethnic', label: '民族 · 古装' },
  { id: 'scene', label: '场景' },
];

export const OUTFIT_PRESETS = [
  { id: 'suit-dark', label: '西装', category: 'formal' },
  { id: 'shirt-white', label: '衬衫', category: 'formal' },
  { id: 'biz-suit', label: '职业套装', category: 'formal' },
  { id: 'evening-gown', label: '礼服', category: 'formal' },
  { id: 'tuxedo', label: '燕尾服', category: 'formal' },
  { id: 'tshirt', label: 'T 恤', category: 'casual' },
  { id: 'hoodie', label: '卫衣', category: 'casual' },
  { id: 'denim-jacket', label: '牛仔外套', category: 'casual' },
  { id: 'parka', label: '连帽夹克', category: 'casual' },
  { id: 'polo', label: 'Polo 衫', category: 'casual' },
  { id: 'hanfu', label: '汉服', category: 'ethnic' },
  { id: 'tangzhuang', label: '唐装', category: 'ethnic' },
  { id: 'qipao', label: '旗袍', category: 'ethnic' },
  { id: 'kimono', label: '和服', category: 'ethnic' },
  { id: 'song-ruqun', label: '宋制襦裙', category: 'ethnic' },
  { id: 'wedding', label: '婚纱', category: 'scene' },
  { id: 'graduation', label: '学位服', category: 'scene' },
  { id: 'sport', label: '运动装', category: 'scene' },
  { id: 'uniform', label: '工装制服', category: 'scene' },
  { id: 'leather', label: '机车皮衣', category: 'scene' },
] as const;

export const OUTFIT_COLOR_PRESETS = [
  { label: '黑色', value: '#222222' },
  { label: '白色', value: '#F8F8F8' },
  { label: '灰色', value: '#888888' },
  { label: '米色', value: '#E5D5B8' },
  { label: '藏蓝', value: '#1E3A5F' },
  { label: '酒红', value: '#722F37' },
  { label: '墨绿', value: '#2E4E3F' },
  { label: '粉色', value: '#E8B4C7' },
];

export const OUTFIT_STYLE_KEYWORDS = ['极简', '复古', '商务', '街头', '可爱', 'Ins 风', '优雅'];

/**
 * Compared with the label of the chosen colour; on a match the prompt adds the hex value, since
 * this label names no colour.
 */
export const CUSTOM_COLOR = '自定义';

/**
 * `as const` keeps the flags as literal types, from which KeepFlags derives the keys of
 * `preserve`. A new item therefore becomes a required key there.
 */
export const OUTFIT_PRESERVE_ITEMS = [
  { flag: 'face', label: '脸 / 身份', phrase: '严格保留人物的脸部五官、肤色与身份特征' },
  { flag: 'hair', label: '发型', phrase: '保留原有发型' },
  { flag: 'pose', label: '姿势', phrase: '保留原有姿势、身体比例与朝向' },
  { flag: 'background', label: '背景 / 光线', phrase: '保留原图背景、构图、光线方向与相机角度' },
  { flag: 'accessories', label: '配饰', phrase: '保留眼镜、帽子、项链等配饰' },
] as const;

/**
 * One object made at load and shared by all importers; copy it before changing a flag.
 */
export const DEFAULT_PRESERVE_OPTIONS = keepAll(OUTFIT_PRESERVE_ITEMS);

export interface OutfitChangeRequest {
  outfitText: string;
  colorLabel?: string;
  colorHex?: string;
  /** In the order in which they were chosen */
  styles: string[];
  outfitRefDataUri?: string;
  preserve: KeepFlags<typeof OUTFIT_PRESERVE_ITEMS>;
}

function describeOutfit({ outfitText, colorLabel, colorHex, styles }: OutfitChangeRequest) {
  // The hex value is used for the custom colour only; a preset goes by its label, and its hex
  // value stays out of the prompt.
  const color = colorLabel === CUSTOM_COLOR ? `${colorLabel}（${colorHex}）` : colorLabel;
  const style = styles.length ? `（${styles.join('、')}风格）` : '';
  // '西装' in '黑色' with the styles '复古' and '商务' becomes '黑色的西装（复古、商务风格）'. Blank text falls back to
  // '得体服装'.
  return `${color ? `${color}的` : ''}${outfitText.trim() || '得体服装'}${style}`;
}

export function composeOutfitChangePrompt(request: OutfitChangeRequest & { hasOutfitRefImage: boolean }) {
  // With a reference picture the text, colour and styles are ignored. The sentence relies on the
  // order of the pictures: the person first, the outfit second.
  const main = request.hasOutfitRefImage
    ? '将第一张图中人物身上的服装替换为第二张图中的服装款式、颜色与材质'
    : `将照片中人物身上的服装替换为${describeOutfit(request)}`;
  // With no flag on, keepSentences yields an empty array, so the spread adds neither a sentence
  // nor an extra space.
  return [
    `${main}。`,
    ...keepSentences(OUTFIT_PRESERVE_ITEMS, request.preserve),
    '服装需与人物姿势贴合自然，褶皱与阴影合理，光照方向与原图一致。',
    '不要改变图片中除服装以外的任何部分。',
  ].join(' ');
}
