import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import { useMcpStore } from './mcps';
import { useServerStart } from './serverStart';

const server = { id: 'a', name: '文件', command: 'npx', args: ['-y'], env: {}, tools: [] };
let status: string;

beforeEach(() => {
  vi.useFakeTimers();
  setActivePinia(createPinia());
  const stored = { ...server };
  const answers: Record<string, (...args: never[]) => unknown> = {
    list: () => [{ ...stored }],
    start: () => {
      status = 'running';
    },
    status: () => status,
    update: (_id: string, data: Partial<typeof server>) => {
      if (data.command !== stored.command) status = 'stopped';
      return { ...Object.assign(stored, data) };
    },
  };
  vi.stubGlobal('api', { mcp: { invoke: async (name: string, ...args: never[]) => answers[name]?.(...args) } });
});
afterEach(() => vi.useRealTimers());

test.each([
  {
    why: 'a changed program stops it, and nothing has failed',
    change: { command: 'node' },
    shown: 'stopped',
    failures: 0,
  },
  { why: 'another name leaves it running', change: { name: '图片' }, shown: 'running', failures: 0 },
  { why: 'one that ends by itself has failed', shown: 'stopped', failures: 1 },
])('while a started server is watched, $why', async ({ change, shown, failures }) => {
  const store = useMcpStore();
  await store.fetchServers();
  const onFailure = vi.fn();
  const scope = effectScope();
  void scope.run(() => useServerStart(onFailure))?.start('a');
  await vi.advanceTimersByTimeAsync(1500);
  if (change) {
    await store.updateServer('a', { ...server, ...change });
    expect(store.serverStatus.a).toBe(shown);
  } else status = 'stopped';
  await vi.advanceTimersByTimeAsync(1500);
  expect([store.serverStatus.a, onFailure.mock.calls.length]).toEqual([shown, failures]);
  scope.stop();
});
