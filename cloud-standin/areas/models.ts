// The models on offer and their prices.
import type { BillingRule, CloudModel } from '#common/cloud/account';
import type { Routes } from '../http/call';
import type { Seed } from '../state';
import { forSignedIn } from './signIn';

/**
 * One row without its price; MODELS adds that as a sixth element, and seedModels reads both by
 * position.
 */
type ModelRow = [id: number, modelId: string, name: string, type: CloudModel['type'], provider: string];

/**
 * The id is the key, not the model id: 102 and 103 are both deepseek-chat, on different lines and
 * billed differently. The plans refer to models by these ids, so a changed id has to change there
 * too. A price of null lists a model without a billing rule, as for 401.
 */
const MODELS: [...ModelRow, price: Partial<BillingRule> | null][] = [
  [101, 'gpt-4o-mini', 'GPT-4o mini', 'chat', '标准线路', { input_price: 1.2, output_price: 4.8 }],
  [102, 'deepseek-chat', 'DeepSeek Chat', 'chat', '标准线路', { input_price: 2, output_price: 8 }],
  [
    103,
    'deepseek-chat',
    'DeepSeek Chat',
    'chat',
    '高速线路',
    { billing_type: 'credit', input_price: 0.5, output_price: 2 },
  ],
  [104, 'qwen-vl-max', 'Qwen VL Max', 'vision', '标准线路', { input_price: 3, output_price: 9 }],
  [201, 'gpt-image-2', 'GPT Image 2', 'image', '标准线路', { billing_type: 'credit', credit_per_call: 4 }],
  [202, 'gpt-image-1', 'GPT Image 1', 'image', '标准线路', { billing_type: 'credit', credit_per_call: 2 }],
  [203, 'seedream-4', 'Seedream 4', 'image', '高速线路', { billing_type: 'credit', credit_per_call: 1.5 }],
  [301, 'text-embedding-3-small', '向量 Small', 'embedding', '标准线路', { input_price: 0.1 }],
  [302, 'bge-m3', 'BGE M3', 'embedding', '高速线路', { input_price: 0.05 }],
  [401, 'seedance-lite', 'Seedance Lite', 'video', '标准线路', null],
];

/**
 * Makes two lists from one table: ten models, but nine rules, since flatMap drops the row without
 * a price. The price is spread last and so replaces the defaults. Row 201 becomes a credit rule
 * with 4 per call and token prices of 0, while row 301 stays a token rule with an input price of
 * 0.1 and an output price of 0.
 */
export function seedModels(seed: Seed): { models: CloudModel[]; billing_rules: BillingRule[] } {
  if (seed === 'empty') return { models: [], billing_rules: [] };
  return {
    models: MODELS.map(([id, model_id, name, type, provider_name]) => ({
      id,
      model_id,
      name,
      type,
      provider_name,
      provider_type: 'openai',
    })),
    billing_rules: MODELS.flatMap(([id, model_id, name, type, , price]) =>
      price
        ? {
            cloud_model_id: id,
            model_id,
            model_name: name,
            model_type: type,
            billing_type: 'token' as const,
            input_price: 0,
            output_price: 0,
            credit_per_call: 0,
            ...price,
          }
        : [],
    ),
  };
}

/**
 * The sign-in is checked, but the account doesn't shape the answer: everyone gets the same models
 * and rules.
 */
export const modelRoutes: Routes = {
  'GET /api/client/models': forSignedIn((call) => ({ models: call.state.data.models })),
  'GET /api/client/billing-rules': forSignedIn((call) => ({ billing_rules: call.state.data.billing_rules })),
};
