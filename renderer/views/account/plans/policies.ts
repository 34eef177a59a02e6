// The rights and limits of a plan, as badges.

import { entryOf } from '#common/loose';
import { formatAmount } from '#shell/amounts';

/**
 * A key without an entry here still gets a badge, under its raw name.
 */
const POLICY_LABELS = {
  allow_custom_provider: '自定义模型',
  allow_custom_embedding: '自定义向量',
  allow_custom_video_provider: '自定义视频',
  allow_image_gen: 'AI 生图',
  allow_knowledge_base: '知识库',
  allow_image_matting: 'AI 抠图',
  allow_custom_matting_provider: '自定义抠图',
  max_context_messages: '上下文',
  chat_quota_per_day: '日对话',
  chat_quota_per_month: '月对话',
  image_quota_per_day: '日生图',
  image_quota_per_month: '月生图',
  embed_chars_per_day: '日向量字符',
  embed_chars_per_month: '月向量字符',
  matting_quota_per_day: '日抠图',
  matting_quota_per_month: '月抠图',
  image_matting_quota_per_month: '月抠图',
};

function shouldShow(key: string, value: unknown) {
  // Null, undefined and the empty string all end up as '' and hide the badge. The number 0 does
  // not, so it goes on to the next check.
  if (value === false || (value ?? '') === '') return false;
  // Zero and negative numbers hide a badge only if the key contains "quota": chat_quota_per_day at
  // 0 disappears, while embed_chars_per_day at 0 is still shown.
  return !(typeof value === 'number' && value <= 0 && key.includes('quota'));
}

function formatValue(value: unknown): string {
  if (value === true) return '可用';
  if (typeof value === 'number') return formatAmount(value);
  // An object shows its own limit, unformatted: { limit: 5 } reads "5".
  if (typeof value === 'object' && value) return 'limit' in value ? String(value.limit) : '已配置';
  return String(value);
}

export function policyBadges(policies: Record<string, unknown>) {
  return Object.entries(policies)
    .filter(([key, value]) => shouldShow(key, value))
    .map(([key, value]) => ({ key, text: `${entryOf(POLICY_LABELS, key) ?? key}: ${formatValue(value)}` }));
}
