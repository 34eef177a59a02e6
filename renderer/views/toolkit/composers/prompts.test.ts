/*
 * Pins the wording of the four prompt composers. The ID photo, outfit and pose prompts are
 * compared as whole strings, so any change to a fixed sentence, a separator or the order of pieces
 * fails here. The style transfer prompt is checked only by the beginnings of its variable pieces
 * and its last sentence.
 */
import { expect, test } from 'vitest';
import { composeIDPhotoPrompt, ID_PHOTO_STYLES } from './idPhoto';
import { composeOutfitChangePrompt } from './outfitChange';
import { composePoseChangePrompt } from './poseChange';
import { composeStyleTransferPrompt } from './styleTransfer';

// Padding is trimmed, and blank text gives the same phrase as the literal choice 保留原图服装.
test.each([
  { outfit: ' 白色衬衫 ', phrase: '身穿白色衬衫' },
  { outfit: ' ', phrase: '保留原图服装（如不符合证件照场合则替换为得体的深色西装）' },
  { outfit: '保留原图服装', phrase: '保留原图服装（如不符合证件照场合则替换为得体的深色西装）' },
])('an ID photo in "$outfit"', ({ outfit, phrase }) => {
  // The expected size, 25×35 mm, is that of the first style, so reordering ID_PHOTO_STYLES breaks
  // this test.
  expect(composeIDPhotoPrompt(ID_PHOTO_STYLES[0], '#FFFFFF', '白底', outfit)).toBe(
    `专业证件照（一寸照（标准），尺寸 25×35 mm，比例 5:7）：纯色白底背景（#FFFFFF）、${phrase}、表情自然、正面证件照构图、干净均匀的棚拍光线、面部焦点清晰、背景无阴影、头肩居中。保留原始面部特征与身份。`,
  );
});

const keepNothing = { face: false, hair: false, pose: false, background: false, accessories: false };

// A listed colour appears by its label alone, while 自定义 is followed by its hex value.
// `accessories` is set before `hair`, yet hair is expected first, so the order of the flags in a
// request does not matter.
test.each([
  { why: 'nothing', request: { outfitText: ' ' }, start: '将照片中人物身上的服装替换为得体服装。' },
  {
    why: 'colour and keywords',
    request: { colorLabel: '藏蓝', colorHex: '#1E3A5F', styles: ['优雅', '复古'] },
    start: '将照片中人物身上的服装替换为藏蓝的衬衫（优雅、复古风格）。',
  },
  {
    why: 'a colour of its own, and things to keep',
    request: { colorLabel: '自定义', colorHex: '#12ab34', preserve: { ...keepNothing, accessories: true, hair: true } },
    start: '将照片中人物身上的服装替换为自定义（#12ab34）的衬衫。 要求：保留原有发型；保留眼镜、帽子、项链等配饰。',
  },
  {
    why: 'a picture, which beats the colour',
    request: { hasOutfitRefImage: true, colorLabel: '藏蓝' },
    start: '将第一张图中人物身上的服装替换为第二张图中的服装款式、颜色与材质。',
  },
])('an outfit with $why', ({ request, start }) => {
  // The case is spread after these defaults and so overrides them, a whole `preserve` at a time.
  const usual = { hasOutfitRefImage: false, outfitText: '衬衫', styles: [], preserve: keepNothing };
  expect(composeOutfitChangePrompt({ ...usual, ...request })).toBe(
    `${start} 服装需与人物姿势贴合自然，褶皱与阴影合理，光照方向与原图一致。 不要改变图片中除服装以外的任何部分。`,
  );
});

// The orientation is passed in all three cases; the one with a picture expects it to vanish.
test.each([
  {
    poseText: ' 举手\n回头 ',
    hasPoseRefImage: false,
    main: '将照片中人物的姿势调整为「举手\n回头」，身体朝向：背对镜头',
  },
  { poseText: '', hasPoseRefImage: false, main: '将照片中人物的姿势调整为「自然站立」，身体朝向：背对镜头' },
  { poseText: '', hasPoseRefImage: true, main: '将第一张图中人物的姿势调整为第二张图中人物的姿势' },
])('a pose: $main', ({ main, ...request }) => {
  // `bodyShape` stands before `hair` here, but the prompt follows the order of
  // POSE_PRESERVE_ITEMS.
  const preserve = { bodyShape: true, hair: true, face: false, outfit: false, background: false };
  expect(composePoseChangePrompt({ ...request, orientationPrompt: '背对镜头', preserve })).toBe(
    `${main}。 要求：保留原有发型；保留原有体型与身材比例。 新姿势需符合人体解剖结构，肢体比例自然，关节弯曲合理，服装贴合新姿势的褶皱与阴影。 不要改变图片中除姿势以外的任何部分。`,
  );
});

test('a style transfer says only what was given, and takes the middle level for an unknown one', () => {
  // Drops the three fixed opening sentences and keeps ten characters of each remaining piece.
  // Splitting at spaces works as long as no piece contains one itself.
  const starts = (request: object) =>
    composeStyleTransferPrompt(request)
      .split(' ')
      .slice(3)
      .map((text) => text.slice(0, 10));
  // A missing `contentPreserve` falls to the middle level just as the unknown 'wild' does, and the
  // blank image type leaves no piece behind.
  expect(starts({ styleStrength: 'wild', imageType: ' ' })).toEqual([
    '均衡迁移第一张图的色',
    '保留第二张图的主体、',
    '不要添加无关元素，不',
  ]);
  expect(
    starts({ styleStrength: 'subtle', contentPreserve: 'high', imageType: ' 人像 ', extraPrompt: '写实。' }),
  ).toEqual([
    '轻度迁移第一张图的色',
    '严格保留第二张图的主',
    '输出图片类型：人像。',
    '补充要求：写实。。',
    '不要添加无关元素，不',
  ]);
});
