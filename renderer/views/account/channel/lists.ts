// The two lists of a reseller, orders and commissions: their filters, their words and their rows.
import type { ChannelBuyer, OemChannelOrder, OemCommission } from '#common/cloud/channel';
import { entryOf } from '#common/loose';
import { formatMoney } from '#shell/amounts';
import { cloudClient } from '#shell/cloud/endpoints';
import { formatTime } from '#shell/format';
import type { PageQuery } from '../loading';

/**
 * An entry without `kind` has a label but no emphasis of its own.
 */
type Statuses = Record<string, { label: string; kind?: 'warning' | 'success' | 'error' | 'accent' }>;

const ORDER_STATUSES: Statuses = {
  pending: { label: '待支付', kind: 'warning' },
  paid: { label: '已支付', kind: 'success' },
  closed: { label: '已关闭' },
  expired: { label: '已超时' },
  failed: { label: '失败', kind: 'error' },
  refunded: { label: '已退款' },
};

const COMMISSION_STATUSES: Statuses = {
  none: { label: '无佣金' },
  pending: { label: '待确认', kind: 'warning' },
  confirmed: { label: '已确认', kind: 'success' },
  settled: { label: '已结算', kind: 'accent' },
  cancelled: { label: '已取消', kind: 'error' },
};

/**
 * Shares the shape of the statuses so that `choice` can build a filter from it; only the labels
 * are used.
 */
const ORDER_TYPES: Statuses = { purchase: { label: '购买' }, renew: { label: '续费' }, upgrade: { label: '升级' } };

/** A filter whose first entry, which bears its title, lets everything pass. */
function choice(name: string, title: string, entries: Statuses, except?: string) {
  // The options keep the order of the entries. For the commission statuses without 'none' this
  // gives five: the title with an empty value, then pending, confirmed, settled and cancelled.
  const options = Object.entries(entries).flatMap(([value, { label }]) => (value === except ? [] : [{ value, label }]));
  return { name, title, options: [{ value: '', label: title }, ...options] };
}

/**
 * A status that the table does not know is shown as the cloud sent it, and an empty one as '-'.
 */
const statusIn = (statuses: Statuses, status: string) => entryOf(statuses, status) ?? { label: status || '-' };
/**
 * Empty names are passed over like missing ones: a buyer with id 7 and neither name is shown as
 * '#7'.
 */
const userName = (user?: ChannelBuyer) => (user ? user.nickname || user.username || `#${user.id}` : '-');

const sharedCells = (record: OemChannelOrder | OemCommission) => ({
  id: record.id,
  orderNo: record.order_no,
  project: record.oem_project_name || record.oem_project_key || '-',
  plan: record.plan?.name || '-',
  commission: formatMoney(record.commission_amount),
});

/**
 * The derived status goes before the plain one, which counts only when the other is empty or
 * missing. 'expired' therefore has a label in the table even though the filter does not offer it.
 */
const orderRow = (order: OemChannelOrder) => ({
  ...sharedCells(order),
  buyer: userName(order.user),
  amount: formatMoney(order.amount),
  status: statusIn(ORDER_STATUSES, order.derived_status || order.status),
  time: formatTime(order.paid_at ?? '') || '-',
});

/**
 * Must give the same fields as `orderRow`, because both kinds of list share one type. Here
 * `amount` is that of the order; the commission comes with the shared cells.
 */
const commissionRow = (record: OemCommission) => ({
  ...sharedCells(record),
  buyer: userName(record.buyer),
  amount: formatMoney(record.order_amount),
  status: statusIn(COMMISSION_STATUSES, record.status),
  time: formatTime(record.confirmed_at ?? '') || '-',
});

export const ORDERS = {
  title: '渠道订单',
  amountHeading: '金额',
  timeHeading: '支付时间',
  emptyText: '暂无订单',
  stressesCommission: false,
  choices: [
    choice('order_status', '订单状态', ORDER_STATUSES, 'expired'),
    choice('commission_status', '佣金状态', COMMISSION_STATUSES),
    choice('order_type', '订单类型', ORDER_TYPES),
  ],
  async ask(query: PageQuery) {
    const { data, total } = await cloudClient.oemChannelOrders(query);
    // Only the rows and their total are passed on, so a list made with `usePagedList` finds its
    // end by counting: 40 rows received of 45 means there is more.
    return { data: data?.map(orderRow), total };
  },
};

/**
 * Taken from the orders, so a field or cell added there is demanded of the commissions as well.
 */
export type ListKind = typeof ORDERS;

export const COMMISSIONS: ListKind = {
  title: '佣金记录',
  amountHeading: '订单金额',
  timeHeading: '确认时间',
  emptyText: '暂无佣金记录',
  stressesCommission: true,
  choices: [choice('status', '状态', COMMISSION_STATUSES, 'none')],
  async ask(query) {
    const { data, total } = await cloudClient.oemChannelCommissions(query);
    return { data: data?.map(commissionRow), total };
  },
};
