import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { McpServerInput, McpServerUpdate } from '#common/records/mcpServer';
import { useRecordList } from '#shell/stores/recordList';

/** The MCP servers, newest first, and which of them run. */
export const useMcpStore = defineStore('mcps', () => {
  const list = useRecordList({
    list: () => api.mcp.invoke('list'),
    create: (data: McpServerInput) => api.mcp.invoke('create', data),
    update: (id, data: McpServerUpdate) => api.mcp.invoke('update', id, data),
    delete: (id) => api.mcp.invoke('delete', id),
  });

  /** As last learned; a server without an entry counts as stopped. */
  const serverStatus = ref<Record<string, 'running' | 'stopped'>>({});

  async function checkStatus(id: string) {
    const status = await api.mcp.invoke('status', id);
    serverStatus.value[id] = status;
    return status;
  }

  /** Another command, argument or environment stops a running server. */
  async function updateServer(id: string, data: McpServerUpdate) {
    await list.update(id, data);
    await checkStatus(id);
  }

  /** The server may already run, or fail to start: only its status tells. */
  async function startServer(id: string) {
    await api.mcp.invoke('start', id);
    await checkStatus(id);
  }

  async function stopServer(id: string) {
    await api.mcp.invoke('stop', id);
    serverStatus.value[id] = 'stopped';
  }

  return {
    servers: list.records,
    loading: list.loading,
    serverStatus,
    fetchServers: list.load,
    createServer: list.create,
    updateServer,
    deleteServer: list.remove,
    startServer,
    stopServer,
    checkStatus,
  };
});
