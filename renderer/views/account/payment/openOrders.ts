// The orders of the payment aggregator, which sends the cloud no notice: a payment enters its order only while somebody
// asks about it. So the pages ask until an order has ended, whatever became of its dialog, and also after a restart.
import type { PaymentOrder } from '#common/cloud/store';
import { cloudClient } from '#shell/cloud/endpoints';
import { CloudRefusal } from '#shell/cloud/request';
import { showToast } from '#shell/controls/overlays/toast';
import { readStored, writeStored } from '#shell/storage';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { keepAsking } from '#shell/stores/keepAsking';

const KEY = 'open_orders';

interface OpenOrder {
  orderNo: string;
  userId: number | undefined;
}

/** Those that a dialog asks about itself */
export const polledOrders = new Set<string>();

/** The dialogs on screen, by their order. Each takes whatever is heard of it. */
export const orderDialogs = new Map<string, (answer: PaymentOrder) => void>();

const readOrders = () => (readStored(KEY) ?? []) as OpenOrder[];
const currentUser = () => useCloudAuthStore().user?.id;

function forget(orderNo: string) {
  const left = readOrders().filter((order) => order.orderNo !== orderNo);
  writeStored(KEY, left);
}

/** Creates an order that is remembered with its account. */
export function remembered<Args extends unknown[]>(create: (...args: Args) => Promise<PaymentOrder>) {
  return async (...args: Args) => {
    const userId = currentUser();
    const order = await create(...args);
    forget(order.order_no); // it may be an open one that was handed back
    writeStored(KEY, [...readOrders(), { orderNo: order.order_no, userId }]);
    return order;
  };
}

/** Brings a payment into its order, and forgets the order once it has ended. */
export async function syncOrder(orderNo: string): Promise<PaymentOrder> {
  try {
    const order = await cloudClient.syncTianqueOrder(orderNo);
    if (order.paid_at || order.status !== 'pending') forget(orderNo);
    return order;
  } catch (error) {
    if (error instanceof CloudRefusal && error.status === 404) forget(orderNo);
    throw error;
  }
}

/** A payment that no dialog shows */
export function tellPayment() {
  showToast('支付成功', { kind: 'success' });
}

async function syncOpenOrders() {
  const account = useCloudAuthStore();
  const open = readOrders().filter(({ orderNo, userId }) => userId === currentUser() && !polledOrders.has(orderNo));
  const answers = await Promise.allSettled(open.map(({ orderNo }) => syncOrder(orderNo)));
  const unseen = answers.filter((answer, index) => {
    const dialog = orderDialogs.get(open[index]?.orderNo ?? '');
    if (answer.status === 'fulfilled') dialog?.(answer.value);
    return answer.status === 'fulfilled' && answer.value.paid_at && !dialog;
  });
  if (!unseen.length) return;
  tellPayment();
  await account.fetchCloudData();
}

export function followOpenOrders() {
  const account = useCloudAuthStore();
  keepAsking(() => account.isLoggedIn, syncOpenOrders);
}
