// What every request for a model has in common: which model it means, who may use it, and what it costs.
import type { BillingRule, CloudModel, CloudPermissions } from '#common/cloud/account';
import type { Account, Hold } from '../accounts';
import type { Call } from '../http/call';
import { Refusal } from '../http/errors';
import type { State } from '../state';
import { holdBalance, round } from '../wallet';

/** The model asked for: by its number when that is sent, else the first with that id. */
export function findModel(
  state: State,
  wanted: { model: string; cloud_model_id?: number },
  types: CloudModel['type'][],
) {
  const found = state.data.models.find(
    (model) =>
      types.includes(model.type) &&
      (wanted.cloud_model_id === undefined ? model.model_id === wanted.model : model.id === wanted.cloud_model_id),
  );
  if (!found) throw new Refusal(404, 'Model not found');
  return found;
}

export function requireRight(account: Account, right: keyof CloudPermissions): void {
  if (!account.rights[right]) throw new Refusal(403, 'You do not have access to this model');
}

interface Amounts {
  inputTokens?: number;
  outputTokens?: number;
  pictures?: number;
}

function costOf(rule: BillingRule | undefined, { inputTokens = 0, outputTokens = 0, pictures = 0 }: Amounts): number {
  if (!rule) return 0;
  const tokens = inputTokens * rule.input_price + outputTokens * rule.output_price;
  return round(tokens / 1e6 + pictures * rule.credit_per_call);
}

/** Sets aside what a job with this model costs, or refuses it. */
export function holdCost(state: State, account: Account, model: CloudModel, amounts: Amounts): Hold {
  const rule = state.data.billing_rules.find((one) => one.cloud_model_id === model.id);
  const type = rule?.billing_type ?? 'token';
  return holdBalance(account, { type, amount: costOf(rule, amounts) }, `Insufficient ${type} balance`);
}

/** Lets go of what was set aside when the request ends without having been charged. */
export function releaseWhenClosed(call: Call, account: Account, hold: Hold): void {
  const release = () => account.holds.delete(hold);
  if (call.closed.aborted) release();
  else call.closed.addEventListener('abort', release, { once: true });
}

/** About what a real service would count: a token for each Chinese character and for four others. */
export function countTokens(text: string): number {
  let wide = 0;
  for (let index = 0; index < text.length; index++) if (text.charCodeAt(index) >= 0x2e80) wide++;
  return wide + Math.ceil((text.length - wide) / 4);
}
