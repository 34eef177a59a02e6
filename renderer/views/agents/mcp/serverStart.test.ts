/*
 * Runs useServerStart and the MCP store together against a small fake back end that holds one
 * server and its status. Each case starts the server, may change or end it while the start is
 * still pending, and then lets the start finish. What counts is the status shown, the number of
 * failures reported, and that the watch is over.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import { useMcpStore } from './mcps';
import { useServerStart } from './serverStart';

const server = { id: 'a', name: '文件', command: 'npx', args: ['-y'], env: {}, tools: [] };
let status: string;
/** Lets the back end say that the start is over. */
let endStart: () => void;

beforeEach(() => {
  setActivePinia(createPinia());
  // update writes into this object, so each test gets its own copy and the shared server stays as
  // it is.
  const stored = { ...server };
  const started = new Promise<void>((resolve) => {
    endStart = resolve;
  });
  const answers: Record<string, (...args: never[]) => unknown> = {
    list: () => [{ ...stored }],
    start: () => {
      status = 'running';
    },
    untilStarted: () => started,
    status: () => status,
    update: (_id: string, data: Partial<typeof server>) => {
      // In this fake only another command stops the server; a new name leaves it running.
      if (data.command !== stored.command) status = 'stopped';
      return { ...Object.assign(stored, data) };
    },
  };
  // Being async, it turns plain answers into promises, as the store expects of invoke.
  vi.stubGlobal('api', { mcp: { invoke: async (name: string, ...args: never[]) => answers[name]?.(...args) } });
});

test.each([
  {
    why: 'a changed program stops it, and nothing has failed',
    change: { command: 'node' },
    shown: 'stopped',
    failures: 0,
  },
  { why: 'another name leaves it running', change: { name: '图片' }, shown: 'running', failures: 0 },
  { why: 'one that ends by itself has failed', end: 'stopped', shown: 'stopped', failures: 1 },
  { why: 'one without any tools has started all the same', shown: 'running', failures: 0 },
])('while a started server is watched, $why', async ({ change, end, shown, failures }) => {
  const store = useMcpStore();
  await store.fetchServers();
  const onFailure = vi.fn();
  // useServerStart registers a cleanup with onScopeDispose, and without a component this scope has
  // to receive it.
  const scope = effectScope();
  const starts = scope.run(() => useServerStart(onFailure)) as ReturnType<typeof useServerStart>;
  const started = starts.start('a');
  // start is still waiting for untilStarted, so awaiting it here would hang. The status is already
  // set by then, through startServer.
  await expect.poll(() => store.serverStatus.a).toBe('running');
  if (change) {
    await store.updateServer('a', { ...server, ...change });
    expect(store.serverStatus.a).toBe(shown);
  }
  expect(starts.isWatched('a')).toBe(true);
  // The server ends without the store being told. The store learns of it from the status check
  // that follows untilStarted.
  status = end ?? status;
  endStart();
  await started;
  expect([store.serverStatus.a, onFailure.mock.calls.length, starts.isWatched('a')]).toEqual([shown, failures, false]);
  scope.stop();
});
