// The reseller channel: its projects, the orders placed through it, and the commissions they earn.
import type {
  ChannelBuyer,
  CommissionStatus,
  OemChannelOrder,
  OemChannelSummary,
  OemCommission,
  OemProject,
} from '#common/cloud/channel';
import type { PaymentOrder } from '#common/cloud/store';
import type { Call, Routes } from '../http/call';
import { matches, pageOf } from '../http/lists';
import type { Seed } from '../state';
import { round } from '../wallet';
import { accountOf } from './signIn';

/**
 * At one order every 4 days, the oldest lies 176.5 days back, so the monthly sums have several
 * months to choose from.
 */
const ORDER_COUNT = 45;
const DAYS_BETWEEN_ORDERS = 4;

/** What the lists filter by besides what they show. */
export interface ChannelOrderRow extends OemChannelOrder {
  /**
   * These two serve as filters only; `listOrders` takes them off again before it answers.
   */
  order_type: PaymentOrder['order_type'];
  commission_status: CommissionStatus;
}

/**
 * Called both for the demo account and for the orders, with new objects each time, so the two are
 * matched by `project_key` and not by identity.
 */
export function seedProjects(): OemProject[] {
  return [
    { project_key: 'xinghe', name: '星河渠道', commission_enabled: true, commission_rate: 0.125, role: 'owner' },
    { project_key: 'qingmu', name: '青木渠道', commission_enabled: false, commission_rate: 0, role: 'manager' },
  ];
}

const BUYERS: ChannelBuyer[] = ['林晓', '周原', '沈一鸣', '何苗', '陆川', '许知远', '江月'].map((nickname, index) => ({
  id: 501 + index,
  nickname,
  username: `buyer_${index + 1}`,
}));
const PLANS: [name: string, price: number][] = [
  ['入门版', 19.9],
  ['专业版', 59],
  ['团队年卡', 599],
  ['永久基础包', 99],
];
/**
 * As many as there are plans, and both are picked by the same remainder, so plan and type go
 * together: 专业版 is always a renewal, 永久基础包 always an upgrade.
 */
const ORDER_TYPES = ['purchase', 'renew', 'purchase', 'upgrade'] as const;

/** Two of three orders belong to the first project, whose paid ones earn a commission; every ninth was not paid. */
export function seedChannel(seed: Seed): { channel_orders: ChannelOrderRow[]; commissions: OemCommission[] } {
  if (seed === 'empty') return { channel_orders: [], commissions: [] };
  const [first, second] = seedProjects() as [OemProject, OemProject];
  const unpaid = ['pending', 'closed', 'expired', 'failed'] as const;
  const orders = Array.from({ length: ORDER_COUNT }, (_, index): ChannelOrderRow => {
    // Indexes 2, 5, 8 and so on go to the second project, which pays no commission.
    const project = index % 3 === 2 ? second : first;
    const [name, amount] = PLANS[index % PLANS.length] as [string, number];
    const at = new Date(Date.now() - (index * DAYS_BETWEEN_ORDERS + 0.5) * 24 * 3600 * 1000).toISOString();
    // Indexes 0, 9, 18, 27 and 36 are unpaid. Divided by 9 they give 0 to 4, which walks through
    // the four unpaid states and starts again at 'pending'.
    const isPaid = index % 9 !== 0;
    // Holds for 7, 17, 27 and 37, but 27 is unpaid, and that goes first: its status is 'failed',
    // not 'refunded'.
    const isRefunded = index % 10 === 7;
    const earns = isPaid && project.commission_enabled;
    // Commissions ripen with age: the newest 8 orders are pending, the next 12 confirmed, the rest
    // settled.
    const standing = index < 8 ? 'pending' : index < 20 ? 'confirmed' : 'settled';
    // Index 7 shows the cases together: 99 in the first project at 0.125 is 12.375 before
    // rounding. The order is refunded, so its commission is 'cancelled' but keeps its amount.
    return {
      id: ORDER_COUNT - index,
      order_no: `CH${202600 + ORDER_COUNT - index}`,
      oem_project_name: project.name,
      oem_project_key: project.project_key,
      user: BUYERS[index % BUYERS.length] as ChannelBuyer,
      plan: { name },
      amount,
      commission_amount: earns ? round(amount * project.commission_rate) : 0,
      status: isPaid ? (isRefunded ? 'refunded' : 'paid') : (unpaid[(index / 9) % unpaid.length] ?? 'pending'),
      paid_at: isPaid ? at : undefined,
      order_type: ORDER_TYPES[index % ORDER_TYPES.length] ?? 'purchase',
      commission_status: earns ? (isRefunded ? 'cancelled' : standing) : 'none',
    };
  });
  // Derived from the orders once, at seeding, and sharing their ids. Cancelled commissions stay in
  // the list; only orders that never earned one are left out.
  const commissions = orders
    .filter((order) => order.commission_status !== 'none')
    .map(
      (order): OemCommission => ({
        id: order.id,
        order_no: order.order_no,
        oem_project_name: order.oem_project_name,
        oem_project_key: order.oem_project_key,
        buyer: order.user,
        plan: order.plan,
        order_amount: order.amount,
        commission_amount: order.commission_amount,
        status: order.commission_status,
        confirmed_at: ['confirmed', 'settled'].includes(order.commission_status) ? order.paid_at : undefined,
      }),
    );
  return { channel_orders: orders, commissions };
}

/** The rows of the asking account's projects which fit the query's keyword, project and given values. */
function findRows<T extends { order_no: string; oem_project_key: string; plan: { name: string } }>(
  call: Call,
  rows: T[],
  buyerOf: (row: T) => ChannelBuyer,
  values: Record<string, (row: T) => string | undefined>,
): T[] {
  // The account's own projects bound what it can see, whatever the query asks for. An account
  // without projects gets no rows.
  const { projects } = accountOf(call);
  const { query } = call;
  // Each key is the name of a query parameter, and its function reads the value to compare with. A
  // parameter that is missing or empty does not filter.
  const wanted = { oem_project_key: (row: T) => row.oem_project_key, ...values };
  return rows.filter((row) => {
    const buyer = buyerOf(row);
    return (
      projects.some(({ project_key }) => project_key === row.oem_project_key) &&
      matches(query.get('keyword'), row.order_no, buyer.nickname, buyer.username, row.plan.name) &&
      Object.entries(wanted).every(([name, read]) => !query.get(name) || read(row) === query.get(name))
    );
  });
}

function listOrders(call: Call): { data: OemChannelOrder[]; total: number } {
  const found = findRows(call, call.state.data.channel_orders, ({ user }) => user, {
    // A derived status goes before the stored one where an order has it.
    order_status: (order) => order.derived_status ?? order.status,
    commission_status: (order) => order.commission_status,
    order_type: (order) => order.order_type,
  });
  const { rows, total } = pageOf(call, found, 20);
  // The fields that only the filters need are dropped here, so they must be read before this step.
  return { data: rows.map(({ order_type: _type, commission_status: _status, ...order }) => order), total };
}

function listCommissions(call: Call): { data: OemCommission[]; total: number } {
  const found = findRows(call, call.state.data.commissions, ({ buyer }) => buyer, { status: ({ status }) => status });
  const { rows, total } = pageOf(call, found, 20);
  return { data: rows, total };
}

/**
 * Sums up the sales of the asking account's projects, over all time and for one month. The keyword
 * and project filters of the lists play no part here.
 */
function summarise(call: Call): { summary: OemChannelSummary } {
  const { projects } = accountOf(call);
  const now = new Date();
  // `getMonth` counts from 0, so 1 is added here and in the comparison below: March is 3 in both.
  const [year, month] = [call.count('year', now.getFullYear()), call.count('month', now.getMonth() + 1)];
  // Refunded orders are not 'paid', so they count neither as turnover nor as commission.
  const sold = call.state.data.channel_orders.filter(
    ({ status, oem_project_key }) =>
      status === 'paid' && projects.some(({ project_key }) => project_key === oem_project_key),
  );
  const inMonth = sold.filter(({ paid_at }) => {
    const at = new Date(paid_at ?? 0);
    return at.getFullYear() === year && at.getMonth() + 1 === month;
  });
  // Rounds once, after adding, so that fractions do not pile up in the sum; no rows give 0.
  const sum = (rows: ChannelOrderRow[], key: 'amount' | 'commission_amount') =>
    round(rows.reduce((total, row) => total + row[key], 0));
  return {
    summary: {
      total_order_amount: sum(sold, 'amount'),
      total_commission_amount: sum(sold, 'commission_amount'),
      month_order_amount: sum(inMonth, 'amount'),
      month_commission_amount: sum(inMonth, 'commission_amount'),
    },
  };
}

export const channelRoutes: Routes = {
  'GET /api/client/oem-channel/profile': (call) => ({ projects: accountOf(call).projects }),
  'GET /api/client/oem-channel/summary': summarise,
  'GET /api/client/oem-channel/orders': listOrders,
  'GET /api/client/oem-channel/commissions': listCommissions,
};
