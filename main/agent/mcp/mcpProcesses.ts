// The MCP servers that are running, and calls of their tools.
import type { McpServer, McpTool } from '#common/records/mcpServer';
import { unlessAborted } from '#main/core/abort';
import { applicationVersion } from '#main/core/application';
import { programEnvironment, startProgram, terminateProgram } from '#main/core/processes';
import { timeLimit } from '#main/core/timeLimit';
import { removeFromAgents } from '#main/records/agentLists';
import {
  closeConnection,
  connectMcp,
  type McpConnection,
  notifyMcp,
  type RequestLimits,
  sendJsonRpc,
} from './mcpConnection';
import { deleteMcpRecord, getMcpServer, updateMcpServer } from './mcpServers';

const PROTOCOL_VERSION = '2025-06-18';
const FIRST_ANSWER_LIMIT_MS = 60_000; // a first `npx` downloads the server
const FIRST_USE_LIMIT_MS = 15_000;

interface RunningServer {
  connection: McpConnection;
  /** Done when the server has introduced itself and its tools are stored. */
  ready: Promise<void>;
}

const running = new Map<string, RunningServer>();

/** Whether a process was started: false also for a server that is running already. */
export function startMcpServer(id: string): boolean {
  const server = getMcpServer(id);
  if (!server || running.has(id)) return false;
  const program = startProgram(server.command, server.args, {
    env: programEnvironment(server.env),
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  // The error itself also names the arguments, which may hold keys.
  program.once('error', ({ message }) => console.error(`MCP server ${server.name} error:`, message));
  if (program.pid === undefined) return false;

  let isIntroduced = false;
  const connection = connectMcp(program, (method) => {
    if (method === 'notifications/tools/list_changed' && isIntroduced) void refreshTools(server, connection);
  });
  const ready = introduce(connection).then(async () => {
    isIntroduced = true;
    await storeTools(server, connection);
  });
  const started = { connection, ready };
  running.set(id, started);
  ready.catch((error) => {
    if (running.get(id) !== started) return;
    console.error(`Failed to start MCP server ${server.name}:`, error);
    stopMcpServer(id);
  });
  program.once('exit', (code, endedBy) => {
    const reason = isIntroduced ? 'MCP server has ended' : 'Failed to start MCP server';
    if (running.get(id) === started) {
      running.delete(id);
      console.error(`${reason}: ${server.name} (${endedBy ?? `exit code ${code}`})`);
    }
    closeConnection(connection, new Error(reason));
    terminateProgram(program); // its children, where it was a mere launcher
  });
  return true;
}

async function introduce(connection: McpConnection) {
  const introduction = {
    protocolVersion: PROTOCOL_VERSION,
    capabilities: {},
    clientInfo: { name: 'Trellisk', version: applicationVersion() },
  };
  await sendJsonRpc(connection, 'initialize', introduction, { timeoutMs: FIRST_ANSWER_LIMIT_MS });
  notifyMcp(connection, 'notifications/initialized');
}

async function storeTools({ id }: McpServer, connection: McpConnection) {
  const tools: McpTool[] = [];
  let cursor: string | undefined;
  do {
    const page = (await sendJsonRpc(connection, 'tools/list', cursor ? { cursor } : {})) as {
      tools?: McpTool[];
      nextCursor?: string;
    };
    tools.push(...(page.tools ?? []).filter((tool) => typeof tool?.name === 'string'));
    cursor = page.nextCursor;
  } while (cursor);
  updateMcpServer(id, { tools });
}

async function refreshTools(server: McpServer, connection: McpConnection) {
  try {
    await storeTools(server, connection);
  } catch (error) {
    console.error(`MCP server ${server.name} did not list its changed tools:`, error);
  }
}

export function stopMcpServer(id: string): boolean {
  const server = running.get(id);
  if (!server) return false;
  running.delete(id);
  closeConnection(server.connection, new Error('MCP server was stopped'));
  terminateProgram(server.connection.program);
  return true;
}

export function stopAllMcpServers(): void {
  for (const id of running.keys()) stopMcpServer(id);
}

export function getMcpServerStatus(id: string): 'running' | 'stopped' {
  return running.has(id) ? 'running' : 'stopped';
}

export function deleteMcpServer(id: string): boolean {
  stopMcpServer(id);
  const isDeleted = deleteMcpRecord(id);
  if (isDeleted) removeFromAgents('mcp_ids', id);
  return isDeleted;
}

/** Calls a tool, on a server that gets started when it is not running. The answer is the server's own. */
export async function callMcpTool(
  serverId: string,
  toolName: string,
  args: Record<string, unknown>,
  limits: RequestLimits = {},
): Promise<unknown> {
  const server = await readyServer(serverId, limits.signal);
  return sendJsonRpc(server.connection, 'tools/call', { name: toolName, arguments: args }, limits);
}

async function readyServer(id: string, signal?: AbortSignal): Promise<RunningServer> {
  if (!running.has(id)) startMcpServer(id);
  const server = running.get(id);
  if (!server) throw new Error('Failed to start MCP server');
  await unlessAborted(server.ready, signal);
  return server;
}

/** Starts the enabled servers among these that have never listed their tools, and waits a while for the lists. */
export async function prepareMcpTools(ids: string[], signal?: AbortSignal): Promise<void> {
  const unknown = ids.filter((id) => {
    const server = getMcpServer(id);
    return server?.enabled && server.tools.length === 0;
  });
  if (unknown.length === 0) return;
  const limit = timeLimit(FIRST_USE_LIMIT_MS);
  await Promise.allSettled(unknown.map((id) => readyServer(id, signal ? AbortSignal.any([signal, limit]) : limit)));
}
