/*
 * Loads the figures of a sales channel and turns them into four labelled cards, two for all time
 * and two for a chosen month. Changing the year or month asks again; the first load is left to the
 * caller, through `reload`. Each answer is held with the month it was asked for, so the cards can
 * tell whose figures they have.
 */
import { computed, reactive, shallowRef, watch } from 'vue';
import type { OemChannelSummary } from '#common/cloud/channel';
import { formatMoney } from '#shell/amounts';
import { cloudClient } from '#shell/cloud/endpoints';
import { useLoad } from '../loading';

/** The totals of the channel, and those of a month that the user chooses. */
export function useSummary() {
  const today = new Date();
  const load = useLoad();
  const period = reactive({ year: today.getFullYear(), month: today.getMonth() + 1 });
  // Computed once from the current year: 2025 gives 2025 down to 2020, and choosing an older year
  // does not shift the list.
  const years = Array.from({ length: 6 }, (_, back) => period.year - back);
  const periodLabel = computed(() => `${period.year}年${String(period.month).padStart(2, '0')}月`);
  const held = shallowRef<OemChannelSummary & { periodLabel: string }>();

  function reload() {
    // Taken before the request, since the user may choose another month before the answer comes.
    const asked = periodLabel.value;
    return load.run(cloudClient.oemChannelSummary({ ...period }), ({ summary }) => {
      if (summary) held.value = { ...summary, periodLabel: asked };
    });
  }
  watch(period, reload);

  const cards = computed(() => {
    const summary = held.value;
    // Totals do not depend on the month, so earlier ones stay after a failure.
    const total = (amount?: number) => (load.error && !summary ? '-' : formatMoney(amount));
    // The figures of one month must not stay under the name of another.
    const monthly = (amount?: number) =>
      load.error && summary?.periodLabel !== periodLabel.value ? '-' : formatMoney(amount);
    return [
      { label: '累计订单额', value: total(summary?.total_order_amount) },
      { label: '累计佣金', value: total(summary?.total_commission_amount) },
      { label: `${periodLabel.value}订单额`, value: monthly(summary?.month_order_amount) },
      { label: `${periodLabel.value}佣金`, value: monthly(summary?.month_commission_amount) },
    ];
  });

  return reactive({ period, years, periodLabel, cards, loading: computed(() => load.loading), reload });
}
