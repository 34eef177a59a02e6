/*
 * Records a few calls for two services and checks the sums, the order of models and the clearing.
 * One service has a row in model_providers, one has a row but no calls, and one has calls but no
 * row, which covers the ways in which names and usage can fail to meet.
 */
import { expect, test } from 'vitest';
import { getDatabase } from '#main/core/store/database';
import { useTemporaryUserData } from '#main/testing/userData';
import { clearUsageStats, getAllUsageStats, getProviderUsageStats, recordUsage } from './usage';

useTemporaryUserData();

test('usage is summed for each service and model, and cleared for one service alone', () => {
  const addProvider = getDatabase().prepare("INSERT INTO model_providers (id, name, api_base) VALUES (?, ?, '')");
  addProvider.run('p', '我的服务');
  addProvider.run('unused', '新服务');
  recordUsage('p', 'A', 4, 6, 10);
  recordUsage('p', 'A', 8, 12, 20);
  recordUsage('p', 'B', 20, 30, 50);
  recordUsage('cloud:default', 'C', 1, 1, 2);

  // Tokens add up over three calls: 4 + 8 + 20 = 32, 6 + 12 + 30 = 48 and 10 + 20 + 50 = 80. B
  // comes before A because its total of 50 exceeds 10 + 20 = 30.
  const mine = {
    provider_id: 'p',
    provider_name: '我的服务',
    prompt_tokens: 32,
    completion_tokens: 48,
    total_tokens: 80,
    call_count: 3,
    models: [
      { model: 'B', prompt_tokens: 20, completion_tokens: 30, total_tokens: 50, call_count: 1 },
      { model: 'A', prompt_tokens: 12, completion_tokens: 18, total_tokens: 30, call_count: 2 },
    ],
  };
  expect(getProviderUsageStats('p')).toEqual(mine);
  // Without any calls the sums are 0 and not null.
  expect(getProviderUsageStats('unused')).toMatchObject({ total_tokens: 0, call_count: 0, models: [] });
  expect(getProviderUsageStats('cloud:default')).toBeNull();
  expect(getAllUsageStats()).toContainEqual(mine);
  // A service without a stored name is listed under its id.
  expect(getAllUsageStats().map(({ provider_name }) => provider_name)).toContain('cloud:default');

  clearUsageStats('p');
  // Only the usage of 'cloud:default' remains.
  expect(getAllUsageStats()).toHaveLength(1);
  clearUsageStats();
  expect(getAllUsageStats()).toEqual([]);
});
