/*
 * Checks the rules that prompts, size choice and error messages follow, with inputs where a small
 * change of order or wording would show.
 */
import { expect, test } from 'vitest';
import { IMAGE_PROMPT_MAX_LENGTH } from '#common/pictures/imagePrompt';
import { buildFinalPrompt, promptMaxLength, promptTemplates } from './prompts';
import { inferSizeKey } from './request';
import { classifyError } from './runTexts';

// The undefined case stands for templates that are switched off.
test.each([undefined, ...promptTemplates])('the longest text that the box allows can be sent: $id', (template) => {
  const text = '猫'.repeat(promptMaxLength(template));
  // The space and the line break around the text must be trimmed, or the longest text would exceed
  // the limit by two.
  const prompt = buildFinalPrompt(` ${text}\n`, template);
  expect(prompt).toContain(text);
  expect(prompt.length).toBeLessThanOrEqual(IMAGE_PROMPT_MAX_LENGTH);
});

// 1125 / 1000 is 1.125, which is 0.125 away from both 1:1 and 5:4, so the order of the presets
// decides.
test.each([
  { width: 1125, height: 1000, key: '1:1' }, // as near as 5:4
  { width: 1920, height: 1080, key: '16:9' },
  { width: 10, height: 5000, key: '1:3' },
])('a picture of $width by $height is ordered as $key', ({ key, ...size }) => {
  expect(inferSizeKey(size)).toBe(key);
});

// The first text fits the rules for 401 and for mask, and the earlier one must win. The line break
// in the third must not stop the model rule, and the last fits no rule and comes back unchanged.
test.each([
  { text: 'HTTP 401: invalid mask', message: '鉴权失败：请检查 API Key 或云端登录状态' },
  { text: 'Insufficient Balance', message: '贝壳不足或付费失败' },
  { text: 'Model x\nwas not found', message: '当前模型不支持局部重绘，请切换支持 /images/edits 的模型' },
  { text: 'connect ECONNREFUSED', message: '网络错误，请检查连接' },
  { text: '图片下载失败：fetch failed [ECONNRESET]', message: '图片下载失败，URL 已保留可手动复制访问' },
  {
    text: 'Image API error 任务超时（>900s 未完成，task_id=a401）',
    message: '生图超时，图片可能仍会计费，请先查看服务商记录',
  },
  { text: '所有候选均失败', message: '所有候选均失败' },
])('"$text" is told by the first rule that knows it', ({ text, message }) => {
  expect(classifyError(text, '贝壳')).toBe(message);
});
