// Everything that the stand-in knows, seeded anew by every reset.
import type { Account } from './accounts';
import { seedAccounts } from './areas/account';
import { seedRedeemCodes } from './areas/balance';
import { seedChannel } from './areas/channel';
import type { QueuedReply } from './areas/chat';
import { seedInspirations } from './areas/inspirations';
import { seedMarkets } from './areas/markets';
import { seedMatting } from './areas/matting';
import { seedModels } from './areas/models';
import { type Order, seedRecharge } from './areas/orders';
import { seedStorePlans } from './areas/plans';
import { seedSignIn } from './areas/signIn';
import { seedSite } from './areas/site';
import { type Submission, seedTemplates } from './areas/templates';
import { seedUpdate } from './areas/updates';
import { seedVideoCatalog, seedVideoTasks } from './areas/videos';
import { FileStore } from './files/files';
import type { Router } from './http/paths';
import type { RequestLog } from './http/requestLog';
import type { Rules } from './http/rules';
import type { Task } from './tasks';

export type Seed = 'demo' | 'empty';

const STANDARD_TIMING = {
  image_ms: 4000,
  video_ms: 15_000,
  matting_ms: 3000,
  /** Between the events of a chat stream. */
  chunk_ms: 30,
  /** Lives of login tokens and orders. */
  token_s: 7200,
  order_s: 900,
};

/** What the operator of a cloud would edit. Control requests replace it by these names. */
export function seedData(seed: Seed) {
  return {
    ...seedSite(seed),
    ...seedModels(seed),
    video_catalog: seedVideoCatalog(seed),
    ...seedMatting(),
    store_plans: seedStorePlans(seed),
    recharge: seedRecharge(seed),
    redeem_codes: seedRedeemCodes(seed),
    ...seedChannel(seed),
    ...seedTemplates(seed),
    ...seedInspirations(seed),
    ...seedUpdate(),
    ...seedMarkets(seed),
  };
}

export function seedState(seed: Seed) {
  const accounts = seedAccounts(seed);
  return {
    accounts,
    signIn: seedSignIn(),
    timing: { ...STANDARD_TIMING },
    data: seedData(seed),
    tasks: new Map<string, Task>(seedVideoTasks(seed, accounts[0] as Account)),
    files: new FileStore(),
    replies: [] as QueuedReply[],
    orders: [] as Order[],
    submissions: [] as Submission[],
  };
}

export type State = ReturnType<typeof seedState>;

/** One running stand-in. */
export interface Cloud {
  seed: Seed;
  state: State;
  readonly rules: Rules;
  readonly log: RequestLog;
  readonly router: Router;
}
