// The MCP servers that are running, and calls of their tools.
import type { ChildProcess } from 'node:child_process';
import type { McpServer, McpServerUpdate, McpTool } from '#common/records/mcpServer';
import { unlessAborted } from '#main/core/abort';
import { applicationVersion } from '#main/core/installation/application';
import { programEnvironment, startProgram, terminateProgram } from '#main/core/processes';
import { timeLimit } from '#main/core/timeLimit';
import { removeFromAgents } from '#main/records/agentLists';
import {
  closeConnection,
  connectMcp,
  type McpConnection,
  METHOD_NOT_FOUND,
  notifyMcp,
  type RequestLimits,
  sendJsonRpc,
} from './mcpConnection';
import { changesProgram, deleteMcpRecord, getMcpServer, updateMcpServer } from './mcpServers';

const PROTOCOL_VERSION = '2025-06-18';
const FIRST_ANSWER_LIMIT_MS = 5 * 60_000; // a first `npx` downloads the server
const CALL_WAIT_MS = 60_000;
const FIRST_USE_LIMIT_MS = 15_000;
/** How long turns leave a server alone that has not started for one of them */
const REST_AFTER_FAILURE_MS = 5 * 60_000;
const LAST_WORDS_LENGTH = 2000;

interface RunningServer {
  connection: McpConnection;
  /** Done when the server has introduced itself and its tools are stored. */
  ready: Promise<void>;
}

const running = new Map<string, RunningServer>();
const failedAt = new Map<string, number>();

/** Whether a process was started: false also for a server that is running already. */
export function startMcpServer(id: string): boolean {
  const server = getMcpServer(id);
  if (!server?.command.trim() || running.has(id)) return false;
  const program = startProgram(server.command, server.args, {
    env: programEnvironment(server.env),
    stdio: ['pipe', 'pipe', 'pipe'],
  });
  // The error itself also names the arguments, which may hold keys.
  program.once('error', ({ message }) => console.error(`MCP server ${server.name} error:`, message));
  if (program.pid === undefined) return false;
  const lastWords = keepLastWords(program, server);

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
    console.error(`Failed to start MCP server ${server.name}:`, error, lastWords());
    stopMcpServer(id);
  });
  program.once('exit', (code, endedBy) => {
    const reason = isIntroduced ? 'MCP server has ended' : 'Failed to start MCP server';
    if (running.get(id) === started) {
      running.delete(id);
      const ending = `${reason}: ${server.name} (${endedBy ?? `exit code ${code}`})`;
      program.once('close', () => console.error(ending, lastWords())); // its output may still be on its way
    }
    closeConnection(connection, new Error(reason));
    terminateProgram(program); // its children, where it was a mere launcher
  });
  return true;
}

/** The end of a server's error output, which tells why it gave up, without the values of its environment. */
function keepLastWords(program: ChildProcess, { env }: McpServer): () => string {
  const secrets = Object.values(env)
    .filter(Boolean)
    .map(String)
    .sort((a, b) => b.length - a.length);
  const room = LAST_WORDS_LENGTH + (secrets[0]?.length ?? 0);
  let output = '';
  program.stderr?.setEncoding('utf8').on('data', (chunk: string) => {
    output = (output + chunk).slice(-room);
  });
  return () => {
    // Stars of the same length, so that what is left of a value at the very beginning is cut off.
    const masked = secrets.reduce((text, secret) => text.replaceAll(secret, '*'.repeat(secret.length)), output);
    return masked.slice(-LAST_WORDS_LENGTH).trim();
  };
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
    const page = (await sendJsonRpc(connection, 'tools/list', cursor ? { cursor } : {}).catch(unlessUnknown)) as {
      tools?: McpTool[];
      nextCursor?: string;
    };
    tools.push(...(page.tools ?? []).filter((tool) => typeof tool?.name === 'string'));
    cursor = page.nextCursor;
  } while (cursor);
  updateMcpServer(id, { tools });
}

/** A server that offers only prompts or resources knows nothing of tools. */
function unlessUnknown(error: { code?: unknown }) {
  if (error.code !== METHOD_NOT_FOUND) throw error;
  return {};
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

/** Settles once a server that is starting has listed its tools or given up. */
export async function untilMcpServerStarted(id: string): Promise<void> {
  await running.get(id)?.ready.catch(() => {});
}

/** A server that has become another program starts anew with its next use. */
export function editMcpServer(id: string, data: McpServerUpdate): McpServer | null {
  const server = getMcpServer(id);
  if (server && changesProgram(server, data)) {
    stopMcpServer(id);
    failedAt.delete(id);
  }
  return updateMcpServer(id, data);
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
  waitMs = CALL_WAIT_MS,
): Promise<unknown> {
  const server = await readyServer(serverId, waitMs, limits.signal);
  return sendJsonRpc(server.connection, 'tools/call', { name: toolName, arguments: args }, limits);
}

/** Past the limit it is only the wait that ends: the server goes on starting. */
async function readyServer(id: string, limitMs: number, signal?: AbortSignal): Promise<RunningServer> {
  if (!running.has(id)) startMcpServer(id);
  const server = running.get(id);
  if (!server) throw new Error('Failed to start MCP server');
  const limit = timeLimit(limitMs);
  try {
    await unlessAborted(server.ready, signal ? AbortSignal.any([signal, limit]) : limit);
  } catch (error) {
    if (limit.aborted) throw new Error('MCP server is still starting, try again in a minute');
    throw error;
  }
  return server;
}

/** Starts the enabled servers among these that have never listed their tools, and waits a while for the lists. */
export async function prepareMcpTools(
  ids: string[],
  signal?: AbortSignal,
  limitMs = FIRST_USE_LIMIT_MS,
): Promise<void> {
  const unknown = ids.filter((id) => {
    const server = getMcpServer(id);
    const hasJustFailed = performance.now() - (failedAt.get(id) ?? -Infinity) < REST_AFTER_FAILURE_MS;
    return server?.enabled && server.tools.length === 0 && !hasJustFailed;
  });
  if (unknown.length === 0) return;
  const prepare = (id: string) =>
    readyServer(id, limitMs, signal).catch(() => signal?.aborted || failedAt.set(id, performance.now()));
  await Promise.all(unknown.map(prepare));
}
