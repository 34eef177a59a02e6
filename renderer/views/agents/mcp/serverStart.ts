import { onScopeDispose, shallowReactive } from 'vue';
import { useMcpStore } from './mcps';

/**
 * Starts and stops servers. A started one is watched until it has told its tools, which may take minutes. `onFailure` is
 * told when it ends by itself before that; one that ends because its program was changed has not failed.
 */
export function useServerStart(onFailure: () => void) {
  const store = useMcpStore();
  const watches = shallowReactive(new Map<string, AbortController>());
  onScopeDispose(() => {
    for (const id of watches.keys()) endWatch(id);
  });

  function endWatch(id: string) {
    watches.get(id)?.abort();
    watches.delete(id);
  }

  function programOf(serverId: string): string {
    const { command, args, env } = store.servers.find(({ id }) => id === serverId) ?? {};
    return JSON.stringify([command, args, env]);
  }

  async function start(id: string) {
    endWatch(id);
    const program = programOf(id);
    const watch = new AbortController();
    watches.set(id, watch);
    try {
      await store.startServer(id);
      await api.mcp.invoke('untilStarted', id);
      if (watch.signal.aborted) return;
      await store.checkStatus(id);
      await store.fetchServers();
      if (watch.signal.aborted) return;
      if (store.serverStatus[id] !== 'running' && programOf(id) === program) onFailure();
    } catch (error) {
      console.error('Starting an MCP server failed:', error);
      if (!watch.signal.aborted) onFailure();
    }
    if (watches.get(id) === watch) watches.delete(id);
  }

  async function stop(id: string) {
    endWatch(id);
    await store.stopServer(id);
  }

  return { start, stop, endWatch, isWatched: (id: string) => watches.has(id) };
}
