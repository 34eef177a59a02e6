// What image generation is handed: a card's own prompt, or what a composer made of the user's choices.
import { IMAGE_SIZE_PRESETS } from '#common/pictures/imageSize';
import type { LoadedImage } from '#shell/pictures/images';
import { composeIDPhotoPrompt, type IDPhotoRequest } from '../composers/idPhoto';
import { composeOutfitChangePrompt, type OutfitChangeRequest } from '../composers/outfitChange';
import { composePoseChangePrompt, type PoseChangeRequest } from '../composers/poseChange';
import { composeStyleTransferPrompt, type StyleTransferRequest } from '../composers/styleTransfer';
import type { GenerationAction } from './cards';

/** A composer's request, waiting for the photo */
export interface Composition {
  /**
   * Shown while the user picks the photo; neither this nor the hint reaches the generator.
   */
  pickerTitle: string;
  pickerHint: string;
  prompt: string;
  /**
   * Goes before the card's own `presetSize`, yet not before the size that an `autoSize` action
   * takes from the photo.
   */
  size?: string;
  /** The prompts speak of the first and the second picture. */
  beforePhoto?: string;
  /**
   * Follows the photo in `refImages`, so with no `beforePhoto` it is the second picture.
   */
  afterPhoto?: string;
}

/**
 * Of the four compositions only this one sets a size, which the chosen style decides.
 */
export const idPhotoComposition = ({ style, bgColor, bgLabel, outfit }: IDPhotoRequest): Composition => ({
  pickerTitle: `选择照片 - ${style.label}`,
  pickerHint: '挑一张正脸照片，AI 会按所选规格与背景色重新生成',
  prompt: composeIDPhotoPrompt(style, bgColor, bgLabel, outfit),
  size: style.presetSize,
});

/**
 * The flag is set after the spread, so it follows `outfitRefDataUri` and not a value that the
 * request may carry.
 */
export const outfitComposition = (request: OutfitChangeRequest): Composition => ({
  pickerTitle: '选择照片 - AI 换装',
  pickerHint: '挑一张人物正面或半身照，AI 会保留脸、姿势与背景，仅替换服装',
  prompt: composeOutfitChangePrompt({ ...request, hasOutfitRefImage: Boolean(request.outfitRefDataUri) }),
  afterPhoto: request.outfitRefDataUri,
});

export const poseComposition = (request: PoseChangeRequest): Composition => ({
  pickerTitle: '选择照片 - AI 换姿势',
  pickerHint: '挑一张人物正面或半身照，AI 会保留脸、服装与背景，仅改变姿势',
  prompt: composePoseChangePrompt({ ...request, hasPoseRefImage: Boolean(request.poseRefDataUri) }),
  afterPhoto: request.poseRefDataUri,
});

/**
 * The style picture goes before the photo, which makes the user's own picture the second one.
 */
export const styleComposition = (request: StyleTransferRequest): Composition => ({
  pickerTitle: '选择内容图 - 风格迁移',
  pickerHint: '挑一张需要保留主体、构图和结构的图片，AI 会将风格图效果迁移到这张图上',
  prompt: composeStyleTransferPrompt(request),
  beforePhoto: request.styleRefDataUri,
});

const PRESET_RATIOS = IMAGE_SIZE_PRESETS.map(({ value, ratio: [width, height] }) => ({ value, ratio: width / height }));

/** Ratios are compared by their logarithms, so that wide and tall pictures are treated alike. */
export function findClosestPresetSize(width: number, height: number) {
  // A side of zero gives no ratio that could be compared.
  if (!width || !height) return '1:1';
  // 1119 by 1000 is 0.112 away from 1:1 and 0.111 from 5:4, so 5:4 wins. Plain differences, 0.119
  // and 0.131, would choose 1:1.
  const distance = ({ ratio }: { ratio: number }) => Math.abs(Math.log(ratio) - Math.log(width / height));
  // At equal distance the earlier preset stays.
  return PRESET_RATIOS.reduce((best, preset) => (distance(preset) < distance(best) ? preset : best)).value;
}

/**
 * Prompts refer to pictures by their position, so the order of `refImages` must not change. Absent
 * ones are dropped, which leaves no gaps in the numbering.
 */
export function generationHandoff(
  action: GenerationAction,
  photo: Pick<LoadedImage, 'dataUri' | 'width' | 'height'>,
  composition?: Composition,
) {
  const fixedSize = composition?.size ?? action.presetSize;
  return {
    presetPrompt: composition?.prompt ?? action.presetPrompt,
    presetSize: action.autoSize ? findClosestPresetSize(photo.width, photo.height) : fixedSize,
    refImages: [composition?.beforePhoto, photo.dataUri, composition?.afterPhoto].filter((uri) => uri !== undefined),
  };
}
