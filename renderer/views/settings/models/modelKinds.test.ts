/*
 * Checks that a name with keywords of several kinds goes to the kind tried first, while the groups
 * appear in a separate display order.
 */
import { expect, test } from 'vitest';
import { groupByKind } from './modelKinds';

test('each model has one kind, found in an order of its own', () => {
  const ids = [
    'x-bge-rerank',
    '4o-audio',
    'gpt-4o',
    'gpt-image-1',
    'flux-pro',
    'deepseek-chat',
    'deepseek-coder',
    'o3',
  ];
  // Sorting goes by character code, so 'DeepSeek-V3' with its capitals precedes 'deepseek-chat'.
  expect(
    groupByKind([...ids, 'jina-rerank', 'DeepSeek-V3']).map(({ kind, ids: members }) => [kind, ...members]),
  ).toEqual([
    ['语言模型', 'DeepSeek-V3', 'deepseek-chat'],
    ['视觉/多模态', 'gpt-4o'],
    ['图片生成', 'flux-pro', 'gpt-image-1'],
    ['嵌入模型', 'x-bge-rerank'],
    ['语音/音频', '4o-audio'],
    ['代码模型', 'deepseek-coder'],
    ['重排序', 'jina-rerank'],
    ['其他', 'o3'],
  ]);
});
