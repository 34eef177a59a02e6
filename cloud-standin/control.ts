// The control interface: how tests and developers play success and failure while the application runs.
import type { Account } from './accounts';
import { seedProjects } from './areas/channel';
import { seedHeldPlans } from './areas/plans';
import type { Call, Routes } from './http/call';
import { mergeControl, readControl } from './http/controlFields';
import { Refusal } from './http/errors';
import { type Check, isFlag, isNumber, isRecord, isText, oneOf, optional } from './http/fields';
import type { CutPoint } from './http/rules';
import { type Cloud, type Seed, seedData, seedState } from './state';

/** Seeds everything anew. Sign-ins stay valid, since tokens are not kept. */
function resetCloud(cloud: Cloud, seed: Seed): void {
  // Kept because a later reset that names no seed falls back to this one.
  cloud.seed = seed;
  // The state is replaced as a whole, while the rules and the log are emptied in place. Code that
  // holds the old state object across a reset goes on seeing the old data.
  cloud.state = seedState(seed);
  cloud.rules.clear();
  cloud.log.clear();
}

/** Refuses a path that no request can have. */
function checkPath({ router }: Cloud, path: string): string {
  const canMatch = path.includes('*') ? /^[/*]/.test(path) : router.knows(path);
  if (!canMatch) throw new Refusal(400, `No request goes to "${path}"; paths are whole, such as /api/client/models`);
  return path;
}

/**
 * Null passes here; only undefined counts as absent.
 */
const isAnything: Check<unknown> = (value): value is unknown => value !== undefined;
const isCount: Check<number> = (value): value is number => isNumber(value) && value >= 0;
const isStatus: Check<number> = (value): value is number => isCount(value) && value >= 200 && value <= 599;
/**
 * Exactly one key is allowed, so { events: 3, bytes: 10 } is refused rather than leaving open
 * which limit holds.
 */
const isEvents = (value: unknown): value is { events: number } =>
  isRecord(value) && isCount(value.events) && Object.keys(value).length === 1;
const isBytes = (value: unknown): value is { bytes: number } =>
  isRecord(value) && isCount(value.bytes) && Object.keys(value).length === 1;
const isCutPoint: Check<CutPoint> = (value): value is CutPoint =>
  value === 0 || value === 'head' || isEvents(value) || isBytes(value);

/**
 * Checks the outer object, then "match", then "then", and adds the rule last, so a refused request
 * leaves the rules as they were.
 */
function addRule(call: Call): object {
  const rule = readControl(call.body(), {
    match: isRecord,
    skip: optional(isCount),
    times: optional(isCount),
    then: isRecord,
  });
  const match = readControl(
    rule.match,
    { method: optional(oneOf('GET', 'POST', 'DELETE')), path: isText, contains: optional(isText) },
    'match',
  );
  const answer = readControl(
    rule.then,
    {
      status: optional(isStatus),
      body: optional(isAnything),
      text: optional(isText),
      pass: optional(isFlag),
      delay_ms: optional(isCount),
      close_after: optional(isCutPoint),
      gap_ms: optional(isCount),
      stall_after: optional(isEvents),
    },
    'then',
  );
  // True when exactly one of the two is given: a status alone or "pass" alone. "pass": false
  // without a status counts as neither. The next line waives this for close_after 0.
  const isEither = Boolean(answer.pass) !== (answer.status !== undefined);
  if (!isEither && answer.close_after !== 0) throw new Refusal(400, '"then" needs either "status" or "pass"');
  checkPath(call.cloud, match.path);
  // A rule without "times" never wears out. Because of ??, a given 0 stays 0 and does not become
  // Infinity.
  call.cloud.rules.add({ match, skip: rule.skip ?? 0, times: rule.times ?? Infinity, answer });
  return { ok: true };
}

function changeAccount(call: Call): object {
  const change = readControl(call.body(), {
    username: optional(isText),
    rights: optional(isRecord),
    wallet: optional(isRecord),
    plan: optional(isRecord),
    disabled: optional(isFlag),
    plans: optional(isAnything),
    projects: optional(isAnything),
  });
  const account = call.state.accounts.find(({ username }) => username === (change.username ?? 'demo_user'));
  if (!account) throw new Refusal(404, `There is no account "${change.username}"`);
  // The username only selects the account; taken out here, it cannot be overwritten by the loop
  // below.
  const { username, ...parts } = change;
  // Models handed to mergeControl along with the current value. An account without plans has none
  // of its own to show, so seeded ones stand in.
  const examples: Partial<Record<keyof Account, unknown[]>> = {
    plans: account.plans.length ? account.plans : seedHeldPlans(),
    projects: seedProjects(),
  };
  for (const [name, given] of Object.entries(parts) as [keyof typeof parts, unknown][]) {
    Object.assign(account, { [name]: mergeControl(account[name], given, name, examples[name]) });
  }
  return { ok: true };
}

function changeData(call: Call): object {
  const { data } = call.state;
  const given = call.body();
  if (!isRecord(given)) throw new Refusal(400, 'The request must be an object');
  // The demo seed serves as the model even when the cloud was seeded as "empty".
  const examples = seedData('demo');
  for (const [name, part] of Object.entries(given)) {
    // Own names only, so that inherited ones such as "constructor" are refused too.
    if (!Object.hasOwn(examples, name)) {
      throw new Refusal(400, `There is no data "${name}"; known are ${Object.keys(examples).join(', ')}`);
    }
    const key = name as keyof typeof data;
    Object.assign(data, { [key]: mergeControl<unknown>(data[key], part, name, examples[key]) });
  }
  return { ok: true };
}

/** Only programs on this machine that speak JSON may ask, and so no web page. */
export function checkControlCaller(method: string, host: string, contentType: string): void {
  // The whole host must match, with or without a port. A foreign name that resolves to this
  // machine still arrives under its own name and gets the 403.
  if (!/^(127\.0\.0\.1|localhost)(:\d+)?$/.test(host)) throw new Refusal(403, `Host "${host}" may not control`);
  // A browser asks permission before it sends this type to another origin, which a plain form
  // cannot do. Parameters such as "; charset=utf-8" are accepted.
  if (method !== 'GET' && !/^application\/json\b/.test(contentType)) {
    throw new Refusal(415, 'Control requests need "Content-Type: application/json"');
  }
}

export const controlRoutes: Routes = {
  'POST /_control/reset': (call) => {
    const { seed } = readControl(call.body(), { seed: optional(oneOf('demo', 'empty')) });
    resetCloud(call.cloud, seed ?? call.cloud.seed);
    return { ok: true };
  },
  'GET /_control/requests': (call) => {
    const { cloud, query } = call;
    const pattern = query.get('path');
    // Without "path" every request matches, and without "since" the list starts from 0.
    return { requests: cloud.log.list(pattern ? checkPath(cloud, pattern) : '*', Number(query.get('since') ?? 0)) };
  },
  'POST /_control/rules': addRule,
  'DELETE /_control/rules': (call) => {
    call.cloud.rules.clear();
    return { ok: true };
  },
  'PATCH /_control/account': changeAccount,
  'PATCH /_control/data': changeData,
  'PATCH /_control/timing': (call) => {
    call.state.timing = mergeControl(call.state.timing, call.body(), 'timing');
    return call.state.timing;
  },
};
