/*
 * Checks how a model's answer, complete or not, becomes a draft: what is cut from the prompt,
 * which variables are dropped, and what the source prompt fills in. Everything goes through
 * normalizeDraft, so its own rules are tested together with the shared normalizer that receives
 * them.
 */
import { expect, test } from 'vitest';
import { normalizeDraft } from './draft';

// '. ' and '、' separate no pieces. In the last row every piece is dropped, so the trimmed source
// prompt takes over.
test.each([
  ['A，{{subject}}。B\nC', 'A，{{subject}}，B，C'],
  ['A. B、C;D', 'A. B、C，D'],
  ['猫，比例16:9，1920 × 1080, Aspect Ratio wide，请上传一张图片，use a reference image', '猫'],
  ['猫，resolutions，a16:9', '猫，resolutions，a16:9'],
  ['1024x1024，16:9', '原文'],
])('the text %j becomes %j', (prompt_template, expected) => {
  expect(normalizeDraft({ prompt_template }, ' 原文 ').presetPrompt).toBe(expected);
});

test('size and reference pictures are no variables', () => {
  // photo goes because of its label, the other four because of their keys.
  const dropped = ['aspect_ratio', 'font_size', 'refimage', 'style_ref', 'photo'];
  const kept = ['sizes', 'prefer'];
  const variables = [...dropped, ...kept].map((key) => ({ key, label: key === 'photo' ? '参考图' : '模型的' }));
  const prompt_template = variables.map(({ key }) => `{{${key}}}`).join('，');
  const draft = normalizeDraft({ prompt_template, variables }, '');
  expect(draft.presetVariables.filter(({ label }) => label === '模型的').map(({ key }) => key)).toEqual(kept);
});

test("a model's entries are trimmed, and only false makes one optional", () => {
  // The number 0 is not false, so a stays required. As an option, 0 turns into empty text and is
  // dropped, while the repeated x stays.
  const variables = [
    { key: 'a', label: ' 甲 ', required: 0, type: 'select', options: ['长'.repeat(60), 'x', 'x', 0] },
    { key: 'b', required: false, type: 'select', options: [' '] },
  ];
  expect(normalizeDraft({ prompt_template: '{{a}}{{b}}', variables }, '').presetVariables).toMatchObject([
    { label: '甲', required: true, options: ['长'.repeat(50), 'x', 'x'] },
    { required: false, type: 'text' },
  ]);
});

test('an answer that is no record leaves everything to the prompt', () => {
  expect(normalizeDraft([1], '一只  猫，请上传一张参考图')).toMatchObject({
    presetTitle: '一只 猫，请上传一张参考图',
    presetDescription: '由提示词拆解生成的创意模板',
    presetPrompt: '一只  猫',
    requiresRefImage: true,
  });
  // null counts as an answer, so the prompt's request for a picture is not consulted.
  expect(normalizeDraft({ requires_ref_image: null }, '请上传一张参考图').requiresRefImage).toBe(false);
});
