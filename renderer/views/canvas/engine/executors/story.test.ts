/*
 * Runs the storyboard node on an in-memory project whose model gives a fixed answer, and reads
 * back what the node has stored. The node starts with one earlier shot, so a test can tell whether
 * a run replaced the shots or left them alone.
 */
import { expect, test } from 'vitest';
import { fakeServices, openTestProject } from '../../testing';
import { executeSingleNode } from '../runs';

const EARLIER = [{ id: 's0', scene_index: 1, prompt: '旧', shot_size: '', camera: '', mood: '' }];

async function tellStory(answer: unknown) {
  const { open, stored } = openTestProject({ nodes: { story: ['storyboard', { text: '故事', shots: EARLIER }] } });
  await executeSingleNode(open, 'story', fakeServices({ callModel: async () => JSON.stringify(answer) }));
  return stored('story');
}

test('shots are read under any name and in any form, keep their places, and end at thirty', async () => {
  // Forty-three entries, of which only the first thirty are read. The second and third have no
  // prompt and drop out, so 黄昏 starts at index 3 as s3, scene 4.
  const scenes = [{ 描述: ' 清晨 ', scene_index: 0, mood: '静' }, { prompt: '' }, null, ...Array(40).fill('黄昏')];
  const shots = (await tellStory({ title: '一天', scenes }))?.shots;
  expect(shots?.slice(0, 2)).toMatchObject([
    { id: 's0', scene_index: 1, prompt: '清晨', mood: '静', camera: '' },
    { id: 's3', scene_index: 4, prompt: '黄昏' },
  ]);
  expect(shots?.at(-1)?.id).toBe('s29');
});

test.each([
  { answer: { shots: [] }, error: 'AI 未返回有效分镜' },
  { answer: [{ mood: '静' }], error: 'AI 返回中未找到可用镜头提示词' },
])('the earlier shots stay when "$error"', async ({ answer, error }) => {
  // The node fails before it stores any shots, so the error stands beside the old list.
  expect(await tellStory(answer)).toMatchObject({ error, shots: EARLIER });
});
