/*
 * Checks the card search, the choice of a preset size, and what a card and its composition
 * together hand to image generation. The cards, styles and composers are the real ones, so
 * renaming a card or rewording a prompt can fail these tests. Pictures are stood for by short
 * words, which lets the expected references show their order.
 */
import { expect, test } from 'vitest';
import { ID_PHOTO_STYLES } from '../composers/idPhoto';
import { DEFAULT_PRESERVE_OPTIONS as KEEP_FOR_OUTFIT } from '../composers/outfitChange';
import { DEFAULT_PRESERVE_OPTIONS as KEEP_FOR_POSE } from '../composers/poseChange';
import { type GenerationAction, TOOL_CARDS } from './cards';
import { findCards } from './catalogue';
import {
  findClosestPresetSize,
  generationHandoff,
  idPhotoComposition,
  outfitComposition,
  poseComposition,
  styleComposition,
} from './generation';

// A query ignores the tab: the first one finds cards outside "ecommerce", and "AI 生图" through its
// description, as its label lacks the word. The blank one is trimmed away and falls back to the
// tab. The last finds nothing, although "recommend" without a query lists all tool cards.
test.each([
  { search: ' 图片 ', tab: 'ecommerce', found: 'AI 生图、图片编辑、图片去水印、图片压缩、图片边角' },
  { search: 'ai 换', tab: 'tool', found: 'AI 换装、AI 换姿势、AI 换背景' },
  { search: '  ', tab: 'tool', found: '格式转换、图片压缩、改尺寸/比例、图片边角、GIF 制作、切图' },
  { search: '视频', tab: 'recommend', found: '' },
])('"$search" under $tab lists its cards', ({ search, tab, found }) => {
  expect(
    findCards(search, tab)
      .map(({ label }) => label)
      .join('、'),
  ).toBe(found);
});

// 1117 and 1119 lie on either side of the border between 1:1 and 5:4, the square root of 1.25 or
// about 1.118.
test.each([
  [1920, 1080, '16:9'],
  [1080, 1920, '9:16'],
  [1117, 1000, '1:1'],
  [1119, 1000, '5:4'],
  [5000, 1000, '3:1'],
  [0, 100, '1:1'],
])('%i by %i is nearest to %s', (width, height, size) => {
  expect(findClosestPresetSize(width, height)).toBe(size);
});

const style = { styleRefDataUri: 'style', styleStrength: 'strong', contentPreserve: 'high' };
const outfit = { outfitText: '', styles: [], outfitRefDataUri: 'garment', preserve: KEEP_FOR_OUTFIT };

test.each([
  { id: 'product-shot', size: '4:3', references: ['photo'], says: '产品电商照片' },
  { id: 'expand-image', size: undefined, references: ['photo'], says: '向外扩充画面' },
  {
    id: 'id-photo',
    composition: idPhotoComposition({ style: ID_PHOTO_STYLES[2], bgColor: '#438EDB', bgLabel: '蓝底', outfit: '' }),
    size: '13:16',
    references: ['photo'],
    says: '二代身份证',
  },
  {
    id: 'ai-outfit-change',
    composition: outfitComposition(outfit),
    size: '4:3',
    references: ['photo', 'garment'],
    says: '第二张图中的服装',
  },
  {
    id: 'ai-pose-change',
    composition: poseComposition({ poseText: '', poseRefDataUri: 'pose', preserve: KEEP_FOR_POSE }),
    size: '4:3',
    references: ['photo', 'pose'],
    says: '第二张图中人物的姿势',
  },
  {
    id: 'style-transfer',
    composition: styleComposition(style),
    size: '4:3',
    references: ['style', 'photo'],
    says: '强烈迁移',
  },
])('$id hands over its prompt, size and references', ({ id, composition, size, references, says }) => {
  // The cast hides a card that is not found, but the test still fails then, because the handoff
  // reads fields of the action.
  const action = TOOL_CARDS.find((card) => card.id === id)?.action as GenerationAction;
  expect(generationHandoff(action, { dataUri: 'photo', width: 1024, height: 768 }, composition)).toEqual({
    presetPrompt: expect.stringContaining(says),
    presetSize: size,
    refImages: references,
  });
});
