/**
 * Holds the formats, backgrounds and outfits offered for ID photos, and turns a choice among them
 * into a Chinese prompt for image generation. The size in millimetres and the ratio enter the
 * prompt as text, and the ratio also gives the proportions of a format's thumbnail.
 */
export interface IDPhotoStyle {
  id: string;
  label: string;
  mm: string;
  ratio: string;
  /** The size that image generation is given */
  presetSize: string;
}

export interface IDPhotoRequest {
  style: IDPhotoStyle;
  bgColor: string;
  bgLabel: string;
  outfit: string;
}

export const ID_PHOTO_STYLES = [
  { id: '1inch-std', label: '一寸照（标准）', mm: '25×35 mm', ratio: '5:7', presetSize: '5:7' },
  { id: '1inch-small', label: '小一寸（大头照）', mm: '22×32 mm', ratio: '11:16', presetSize: '11:16' },
  { id: 'id-card-2nd', label: '二代身份证', mm: '26×32 mm', ratio: '13:16', presetSize: '13:16' },
  { id: 'passport', label: '护照/港澳通行证', mm: '33×48 mm', ratio: '11:16', presetSize: '11:16' },
  { id: '2inch-std', label: '二寸照（标准）', mm: '35×49 mm', ratio: '5:7', presetSize: '5:7' },
  { id: '2inch-small', label: '小二寸（申根签证）', mm: '33×48 mm', ratio: '11:16', presetSize: '11:16' },
  { id: 'visa-us', label: '美国签证', mm: '51×51 mm', ratio: '1:1', presetSize: '1:1' },
  { id: 'visa-jp', label: '日本签证', mm: '45×45 mm', ratio: '1:1', presetSize: '1:1' },
  { id: 'driver-license', label: '驾驶证', mm: '22×32 mm', ratio: '11:16', presetSize: '11:16' },
] as const satisfies IDPhotoStyle[];

export const ID_PHOTO_BG_PRESETS = [
  { label: '白底', value: '#FFFFFF' },
  { label: '蓝底', value: '#438EDB' },
  { label: '红底', value: '#D9352F' },
  { label: '浅灰', value: '#EEEEEE' },
] as const;

/**
 * Both the label of a preset and the value the prompt composer compares with, so the two must stay
 * the same string.
 */
export const KEEP_OUTFIT = '保留原图服装';

export const ID_PHOTO_OUTFIT_PRESETS = [
  { id: 'suit', label: '深色西装配白衬衫' },
  { id: 'shirt', label: '白色衬衫' },
  { id: 'business', label: '职业装' },
  { id: 'student', label: '校服 / 学生装' },
  { id: 'uniform', label: '工作制服' },
  { id: 'casual', label: '简约深色上衣' },
  { id: 'sweater', label: '纯色针织衫' },
  { id: 'keep', label: KEEP_OUTFIT },
] as const;

/** The little outline of a format */
export function getThumbStyle({ ratio }: IDPhotoStyle) {
  // Number turns '5:7' into 5 and 7; a missing part counts as 1.
  const [a = 1, b = 1] = ratio.split(':').map(Number);
  // The longer side is always 22 pixels: '5:7' gives 22 * 5 / 7 = 15.7, so 16 by 22.
  const side = (share: number) => `${Math.round((22 * share) / Math.max(a, b))}px`;
  return { width: side(a), height: side(b) };
}

export function composeIDPhotoPrompt(style: IDPhotoStyle, bgColor: string, bgLabel: string, outfit = '') {
  const wanted = outfit.trim();
  // A blank outfit and the keep label lead to the same clause, which still lets unsuitable clothes
  // be replaced by a dark suit. Other text is put in as typed, after trimming.
  const clothes =
    wanted && wanted !== KEEP_OUTFIT ? `身穿${wanted}` : '保留原图服装（如不符合证件照场合则替换为得体的深色西装）';
  return [
    `专业证件照（${style.label}，尺寸 ${style.mm}，比例 ${style.ratio}）：纯色${bgLabel}背景（${bgColor}）、${clothes}`,
    '、表情自然、正面证件照构图、干净均匀的棚拍光线、面部焦点清晰、背景无阴影、头肩居中。保留原始面部特征与身份。',
  ].join('');
}
