import { settleOrders } from './areas/orders.js';
import { settlePlans } from './areas/plans.js';
import type { State } from './state.js';
import { settleTasks } from './tasks.js';

/** Brings everything that follows from the clock up to date, before anybody reads balances, plans or logs. */
export function settle(state: State): void {
  settleTasks(state);
  settleOrders(state);
  for (const account of state.accounts) settlePlans(account);
}
