import { settleOrders } from './areas/orders';
import { settlePlans } from './areas/plans';
import type { State } from './state';
import { settleTasks } from './tasks';

/** Brings everything that follows from the clock up to date, before anybody reads balances, plans or logs. */
export function settle(state: State): void {
  settleTasks(state);
  settleOrders(state);
  for (const account of state.accounts) settlePlans(account);
}
