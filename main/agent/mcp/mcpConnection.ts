// The conversation with one MCP server: JSON-RPC 2.0, one message a line, over the standard streams of its process.

import type { ChildProcess } from 'node:child_process';
import { parseRecord } from '#common/loose';
import { AbortedError } from '#main/core/abort';
import { killProgram } from '#main/core/processes';

interface Waiting {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

export interface McpConnection {
  program: ChildProcess;
  /** Our requests without an answer, by id. */
  waiting: Map<number, Waiting>;
}

interface Message {
  id?: unknown;
  method?: unknown;
  result?: unknown;
  error?: { code?: unknown; message?: string };
}

const MAX_LINE_LENGTH = 64 * 1024 * 1024;
export const METHOD_NOT_FOUND = -32601;
let lastId = 0;

/** The only reader of the server's output. `onNotification` gets the method of each notification. */
export function connectMcp(program: ChildProcess, onNotification: (method: string) => void): McpConnection {
  const connection: McpConnection = { program, waiting: new Map() };
  program.stdin?.on('error', () => {}); // a server that has died is noticed by its exit
  program.stdout?.setEncoding('utf8');
  let line: string[] = [];
  let length = 0;
  program.stdout?.on('data', (chunk: string) => {
    const [end = '', ...begun] = chunk.split('\n');
    line.push(end);
    length += end.length;
    for (const next of begun) {
      receive(connection, line.join(''), onNotification);
      line = [next];
      length = next.length;
    }
    if (length > MAX_LINE_LENGTH) killProgram(program);
  });
  return connection;
}

function receive(connection: McpConnection, line: string, onNotification: (method: string) => void) {
  const message: Message | undefined = parseRecord(line);
  if (!message) return; // a log line
  const { id, method, result, error } = message;
  if (typeof method === 'string') {
    // Requests of the server have ids of their own, which may equal one of ours.
    if (id === undefined) onNotification(method);
    else if (method === 'ping') write(connection, { id, result: {} });
    else write(connection, { id, error: { code: METHOD_NOT_FOUND, message: 'Method not found' } });
    return;
  }
  const request = typeof id === 'number' ? connection.waiting.get(id) : undefined;
  if (error) request?.reject(Object.assign(new Error(error.message || JSON.stringify(error)), { code: error.code }));
  else request?.resolve(result);
}

function write({ program }: McpConnection, message: Record<string, unknown>) {
  program.stdin?.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
}

export function notifyMcp(connection: McpConnection, method: string, params: Record<string, unknown> = {}): void {
  write(connection, { method, params });
}

export interface RequestLimits {
  timeoutMs?: number;
  signal?: AbortSignal;
}

/** Sends one request and waits for its answer. An answer that nobody waits for any more is called off. */
export async function sendJsonRpc(
  connection: McpConnection,
  method: string,
  params: Record<string, unknown> = {},
  { timeoutMs = 30_000, signal }: RequestLimits = {},
): Promise<unknown> {
  if (signal?.aborted) throw new AbortedError();
  const id = ++lastId;
  let giveUp = () => {};
  let timer: NodeJS.Timeout | undefined;
  try {
    return await new Promise((resolve, reject) => {
      const stopWaiting = (error: Error) => {
        notifyMcp(connection, 'notifications/cancelled', { requestId: id, reason: error.message });
        reject(error);
      };
      giveUp = () => stopWaiting(new AbortedError());
      signal?.addEventListener('abort', giveUp, { once: true });
      const tooLate = new Error(`MCP JSON-RPC timeout after ${timeoutMs}ms`);
      timer = setTimeout(() => stopWaiting(tooLate), timeoutMs);
      connection.waiting.set(id, { resolve, reject });
      write(connection, { id, method, params });
    });
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', giveUp);
    connection.waiting.delete(id);
  }
}

/** Fails every request that still waits. */
export function closeConnection({ waiting }: McpConnection, reason: Error): void {
  for (const request of waiting.values()) request.reject(reason);
}
