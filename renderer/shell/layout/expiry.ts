import type { UserPlan } from '#common/cloud/account';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

export interface ExpiryNotice {
  planName: string;
  remaining: string;
  severity: 'danger' | 'warn';
}

/** Says when the plan that ends first ends within a week. */
export function findExpiry(plans: UserPlan[], now = Date.now()): ExpiryNotice | null {
  const [first] = plans
    .filter((plan) => plan.status === 'active' && plan.expires_at)
    .map((plan) => ({ plan, left: Date.parse(plan.expires_at as string) - now }))
    .sort((a, b) => a.left - b.left);
  const severity = first && severityOf(first.left);
  if (!severity) return null;
  return { planName: first.plan.plan_name ?? '', remaining: formatRemaining(first.left), severity };
}

/** How pressing an end is that lies so many milliseconds ahead: not at all from a week on, or once it has passed. */
export function severityOf(left: number): ExpiryNotice['severity'] | undefined {
  if (!(left > 0 && left < 7 * DAY)) return undefined;
  return left < 3 * DAY ? 'danger' : 'warn';
}

export function formatRemaining(left: number): string {
  if (left >= DAY) return `还剩 ${Math.floor(left / DAY)} 天`;
  if (left >= HOUR) return `还剩 ${Math.floor(left / HOUR)} 小时`;
  return `还剩 ${Math.max(1, Math.floor(left / MINUTE))} 分钟`;
}
