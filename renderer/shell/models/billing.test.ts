/*
 * Runs `effectiveBillingRule` against one account in which two providers share a model id, and
 * compares the `cloud_model_id` of the rule that comes back.
 */
import { expect, test } from 'vitest';
import type { BillingRule, CloudModel } from '#common/cloud/account';
import { effectiveBillingRule } from './billing';

const rule = (cloud_model_id: number, model_id: string) => ({ cloud_model_id, model_id }) as BillingRule;
/**
 * The rule for `x` has no listed model behind it, so it can be reached through its model id alone.
 */
const account = {
  models: [
    { id: 1, model_id: 'm', provider_name: 'A' },
    { id: 2, model_id: 'm', provider_name: 'B' },
  ] as CloudModel[],
  billingRules: [rule(1, 'm'), rule(2, 'm'), rule(9, 'x')],
};

test.each([
  { why: 'the model of that provider', provider: 'cloud:default', key: 'm#@B', found: 2 },
  { why: 'the first one without a provider', provider: 'cloud:default', key: 'm', found: 1 },
  { why: 'the model id when the account does not list it', provider: 'cloud:default', key: 'x#@C', found: 9 },
  { why: 'nothing for own services', provider: 'own', key: 'm', found: undefined },
])('a price is found by $why', ({ provider, key, found }) => {
  // The optional chaining turns a missing rule into `undefined`, which the last case expects.
  expect(effectiveBillingRule(account, provider, key)?.cloud_model_id).toBe(found);
});
