/*
 * Pins down the text rules with tables of input and expected output, mostly cases where the order
 * of the steps decides. They cover the product read from a recognition, the check whether a demand
 * names a product, and the cleaning of a model's prompt.
 */
import { expect, test } from 'vitest';
import { QUICK_PRODUCT_DEFAULT_INSTRUCTION as DEFAULT_DEMAND } from '#common/canvasNodeTypes';
import {
  cleanFinalQuickPrompt,
  extractRecognitionProductSummaryField,
  extractRecognitionProductType,
  hasSpecificProductHint,
} from './textRules';

// Hedges go before quantities, as both are matched at the start only: "疑似一台咖啡机" becomes "一台咖啡机",
// then "咖啡机". A name must keep 2 to 12 characters, so thirteen give "".
test.each([
  { why: 'a quantity word', said: '- 白色\r\n产品总结：这是一款蓝牙耳机产品。', type: '蓝牙耳机' },
  { why: 'bold, a dash and a hedge', said: '- **产品总结** : **这是疑似一台咖啡机产品**', type: '咖啡机' },
  { why: 'words about the picture', said: '产品总结：这是两部智能手机并排展示的手机，黑色产品.', type: '智能手机' },
  { why: 'a likeness', said: '产品总结：这是水杯外观类似保温杯产品。', type: '水杯' },
  { why: 'an empty line before the real one', said: '产品总结：\n产品总结：这是茶壶产品。', type: '茶壶' },
  { why: 'a first line of another form', said: '产品总结：茶壶\n产品总结：这是茶壶产品。', type: '' },
  { why: 'doubt', said: '产品总结：这是不确定产品。', type: '' },
  { why: 'the placeholder', said: '产品总结：这是XXX产品。', type: '' },
  { why: 'thirteen characters', said: `产品总结：这是${'壶'.repeat(13)}产品。`, type: '' },
])('the product of a recognition with $why is "$type"', ({ said, type }) => {
  const field = extractRecognitionProductSummaryField(said);
  expect([field, extractRecognitionProductType(field)]).toEqual([type && `产品总结：这是${type}产品。`, type]);
});

// At least two characters must be left over. "使用场景，多张" leaves "使多" and passes; a lone "套" does
// not.
test.each([
  { demand: DEFAULT_DEMAND, names: true },
  { demand: '帮我生成一套产品主图', names: false }, // the numeral goes first, and leaves "套"
  { demand: '生成 ４ 张“ＸＸ”电商主图！', names: false },
  { demand: '使用场景，多张', names: true }, // "用" and "张" break up the longer words
  { demand: '生成茶壶主图', names: true },
])('whether "$demand" names a product', ({ demand, names }) => {
  expect(hasSpecificProductHint(demand)).toBe(names);
});

// Some labels go alone and others take their sentence along: "参考图产品类型：" leaves "茶壶" standing,
// while "参考图产品信息：" also removes "青瓷。".
test.each([
  { why: 'lines', prompt: '茶壶。\r\n\n 木桌 \n。', clean: '茶壶。木桌' },
  { why: 'nothing but a label', prompt: '用户需求与上游文本：', clean: '备用' },
  { why: 'the summary', prompt: '识图节点产品总结字段：产品总结：这是茶壶产品。晨光', clean: '晨光' },
  { why: 'the context', prompt: '内部产品上下文（不要输出）：参考图产品类型：茶壶，晨光', clean: '茶壶，晨光' },
  { why: 'labelled sentences', prompt: '参考图产品信息：青瓷。晨光。用户需求补充:快点.木桌', clean: '晨光。木桌' },
  { why: 'the default demand', prompt: `${DEFAULT_DEMAND.replace('XXXXXX', '茶壶')}晨光`, clean: '晨光' },
  {
    why: 'the default demand, shortened',
    prompt:
      '根据参考图，生成一套产品的多张主图，展现产品的不同角度和不同场景的实景\n多张详情图，分别突出材质质感、卖点和使用场景等',
    clean: '备用',
  },
])('a prompt is cleaned of $why', ({ prompt, clean }) => {
  expect(cleanFinalQuickPrompt(prompt, '备用')).toBe(clean);
});
