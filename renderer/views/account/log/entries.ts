// The words of the balance log.
import type { BalanceLogEntry } from '#common/cloud/store';
import { entryOf } from '#common/loose';

export const CHANGE_TYPES = {
  register_bonus: '注册赠送',
  redeem: '兑换码',
  plan_grant: '套餐发放',
  usage: '用量扣费',
  admin_adjust: '管理员调整',
};

const SERVICES = { chat: '对话扣费', image: '图片生成扣费', embedding: '向量处理扣费', matting: '智能抠图扣费' };

export const changeTypeLabel = (type: string) => entryOf(CHANGE_TYPES, type) ?? type;

/** Of a charge only the service is told, which the first word of its remark names. */
export function displayRemark({ change_type, remark }: Pick<BalanceLogEntry, 'change_type' | 'remark'>): string {
  const text = remark?.trim() ?? '';
  if (!text || change_type !== 'usage') return text;
  return entryOf(SERVICES, text.split(/\s+/)[0]) ?? CHANGE_TYPES.usage;
}
