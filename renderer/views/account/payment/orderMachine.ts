// One payment by QR code, from the creation of its order to the dialog's close.
//
// Money moves here, so two rules hold throughout. An answer changes the screen only while the creation or the order
// that it belongs to is the one shown. And a payment counts however late it is heard of, once.

import { useIntervalFn, useTimeoutFn } from '@vueuse/core';
import {
  computed,
  nextTick,
  onScopeDispose,
  type Ref,
  reactive,
  shallowReactive,
  shallowRef,
  toRefs,
  watch,
  watchEffect,
} from 'vue';
import type { PaymentOrder } from '#common/cloud/store';
import { messageOf } from '#common/errors';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { useSiteConfigStore } from '#shell/stores/siteConfig';
import { CHANNELS, type Channel } from './channels';
import { useCountdown } from './countdown';
import { orderDialogs, polledOrders, tellPayment } from './openOrders';

const POLL_MS = 2000;
const CLOSE_MS = 2500;
const MAX_FAILED_POLLS = 5;

export interface Purchase {
  /** Of purchases with the same key, only one creation waits at a time. */
  key?: string;
  create(channel: Channel): Promise<PaymentOrder>;
}

interface OrderOptions {
  /** The machine runs while it is true, and sets it to false when it closes. */
  visible: Ref<boolean>;
  /** What is to be bought; asked at an opening and at a switch of the channel */
  purchase(): Purchase | undefined;
  onPaid(): void;
}

interface Creation {
  channel: Channel;
  answer: Promise<PaymentOrder>;
}

const NOTHING_SHOWN = {
  /** The one whose answer the dialog waits for */
  creation: null as Creation | null,
  createError: '',
  order: null as PaymentOrder | null,
  failedPolls: 0,
  /** Why a poll, a refresh or a cancel failed */
  tip: '',
  refreshing: false,
  cancelling: false,
};

const ignore = () => {};

export type OrderMachine = ReturnType<typeof useOrderMachine>;

export function useOrderMachine({ visible, purchase, onPaid }: OrderOptions) {
  const account = useCloudAuthStore();
  const site = useSiteConfigStore();

  const shown = shallowReactive({ ...NOTHING_SHOWN });
  const channel = shallowRef(CHANNELS[0]);
  const offered = computed(() => CHANNELS.filter(({ key }) => site.payment[key]));
  const waitingCreations = new Map<string, Creation>();
  const paidOrders = new Set<string>();

  const polling = useIntervalFn(poll, POLL_MS, { immediate: false });
  const closing = useTimeoutFn(close, CLOSE_MS, { immediate: false });
  const countdown = useCountdown(() => {
    polling.pause();
    void refresh();
  });

  const isShown = (orderNo: string) => shown.order?.order_no === orderNo;
  const isPending = (orderNo: string) => isShown(orderNo) && shown.order?.status === 'pending';
  const pendingOrderNo = () => (shown.order?.status === 'pending' ? shown.order.order_no : undefined);

  function stopFollowing() {
    polling.pause();
    countdown.stop();
  }

  function clear() {
    stopFollowing();
    closing.stop();
    Object.assign(shown, NOTHING_SHOWN);
  }

  /** Sends a creation, unless one for the same purchase still waits. */
  function creationOf({ key, create }: Purchase, through: Channel): Creation {
    const waiting = key && waitingCreations.get(key);
    if (waiting) return waiting;
    const answer = create(through).finally(() => key && waitingCreations.delete(key));
    const creation = { channel: through, answer };
    if (key) waitingCreations.set(key, creation);
    return creation;
  }

  async function ensureOrder() {
    clear();
    const wanted = purchase();
    const through = offered.value.includes(channel.value) ? channel.value : offered.value[0];
    if (!wanted || !through) return;
    const creation = creationOf(wanted, through);
    channel.value = creation.channel;
    shown.creation = creation;
    try {
      const answer = await creation.answer;
      if (shown.creation === creation) await showOrder(answer);
    } catch (error) {
      if (shown.creation !== creation) return;
      Object.assign(shown, { creation: null, createError: messageOf(error, '创建订单失败') });
    }
  }

  async function showOrder(answer: PaymentOrder) {
    const { order_no, paid_at, status, code_url, expires_at } = answer;
    shown.order = { ...answer, status: status || 'pending', paid_at: undefined };
    shown.creation = null;
    if (paid_at || status === 'paid') {
      return applyUpdate(order_no, { ...answer, paid_at: paid_at || new Date().toISOString() });
    }
    await nextTick(); // the view draws the code
    if (!code_url || !isPending(order_no)) return;
    countdown.start(expires_at);
    polling.resume();
  }

  /** Takes what the cloud says of an order. One that has ended is changed by its payment alone. */
  function applyUpdate(orderNo: string, answer: Partial<PaymentOrder> | null) {
    const { order } = shown;
    if (!answer) return;
    if (answer.paid_at) announcePayment(orderNo);
    if (!order || !isShown(orderNo) || order.paid_at) return;
    if (!answer.paid_at && order.status !== 'pending') return;
    const status = answer.paid_at && answer.status !== 'refunded' ? 'paid' : (answer.status ?? order.status);
    shown.order = { ...order, status, paid_at: answer.paid_at, recharge: answer.recharge ?? order.recharge };
    if (status === 'pending') return;
    stopFollowing();
    shown.tip = '';
    if (answer.paid_at) closing.start();
  }

  function announcePayment(orderNo: string) {
    if (paidOrders.has(orderNo) || !account.isLoggedIn) return;
    paidOrders.add(orderNo);
    if (!isShown(orderNo)) tellPayment();
    void account.fetchCloudData();
    onPaid();
  }

  /** Whoever asked: once the cloud answers again, an order that is still open is polled again. */
  function takeAnswer(orderNo: string, answer: PaymentOrder) {
    applyUpdate(orderNo, answer);
    if (!isPending(orderNo)) return;
    Object.assign(shown, { failedPolls: 0, tip: '' });
    if (!polling.isActive.value) polling.resume();
  }

  async function query(orderNo: string) {
    takeAnswer(orderNo, await channel.value.query(orderNo));
  }

  function poll() {
    const orderNo = pendingOrderNo();
    if (!orderNo) return;
    query(orderNo).catch(() => {
      if (!isPending(orderNo) || ++shown.failedPolls < MAX_FAILED_POLLS) return;
      shown.tip = '网络异常，已暂停轮询。请点击刷新状态';
      polling.pause();
    });
  }

  /** Runs a step that the user sees under way, and tells why it failed. */
  async function runStep(mark: 'refreshing' | 'cancelling', failure: string, step: (no: string) => Promise<void>) {
    const orderNo = pendingOrderNo();
    if (!orderNo || shown[mark]) return;
    shown[mark] = true;
    await step(orderNo).catch((error: Error) => {
      if (isPending(orderNo)) shown.tip = error.message || failure;
    });
    if (isShown(orderNo)) shown[mark] = false;
  }

  const refresh = () => runStep('refreshing', '刷新失败', query);
  const cancel = () => runStep('cancelling', '取消失败', (orderNo) => cancelIn(channel.value, orderNo));

  /** The cloud cancels no order that was paid a moment before: it gives it back as paid. */
  async function cancelIn(through: Channel, orderNo: string) {
    const answer = await through.cancel?.(orderNo);
    applyUpdate(orderNo, answer?.paid_at ? answer : { status: 'closed' });
  }

  /** Cancels the order of a closed dialog, unless it was paid, or the next opening has been handed the same one. */
  async function abandon(through: Channel, orderNo: string) {
    const answer = await through.query(orderNo);
    applyUpdate(orderNo, answer);
    if (answer.paid_at || answer.status !== 'pending') return;
    await shown.creation?.answer.catch(ignore);
    if (!isShown(orderNo)) await cancelIn(through, orderNo);
  }

  function close() {
    const orderNo = pendingOrderNo();
    clear();
    visible.value = false;
    if (orderNo && channel.value.cancel) abandon(channel.value, orderNo).catch(ignore);
  }

  function switchTo(key: Channel['key'] | undefined) {
    const next = offered.value.find((one) => one.key === key);
    if (!next || next === channel.value || shown.creation) return;
    const orderNo = pendingOrderNo();
    if (orderNo && channel.value.cancel) cancelIn(channel.value, orderNo).catch(ignore);
    channel.value = next;
    void ensureOrder();
  }

  watchEffect((onCleanup) => {
    const orderNo = polling.isActive.value && pendingOrderNo();
    if (!orderNo) return;
    polledOrders.add(orderNo);
    onCleanup(() => polledOrders.delete(orderNo));
  });
  watchEffect((onCleanup) => {
    const orderNo = shown.order?.order_no;
    if (!orderNo) return;
    orderDialogs.set(orderNo, (answer) => takeAnswer(orderNo, answer));
    onCleanup(() => orderDialogs.delete(orderNo));
  });
  watch(visible, (isVisible) => (isVisible ? ensureOrder() : clear()), { immediate: true });
  onScopeDispose(clear);

  const { order, createError, tip, refreshing, cancelling } = toRefs(shown);
  return reactive({
    visible,
    offered,
    channel,
    creating: computed(() => shown.creation !== null),
    createError,
    order,
    countdownText: countdown.text,
    tip,
    refreshing,
    cancelling,
    refresh,
    cancel,
    close,
    switchTo,
  });
}
