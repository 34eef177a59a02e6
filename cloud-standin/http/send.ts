// Sends an answer, disturbed where a rule says so.
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { EventStream, FileReply, type Reply, TextReply } from './reply';
import type { Disturbance } from './rules';

/** Every answer carries them: the pages run under another origin. */
export const CORS_HEADERS = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Methods': 'GET, POST, DELETE, OPTIONS',
  'Access-Control-Allow-Headers': 'Authorization, Content-Type, Range, X-OEM-Project-Key, X-Device-Id',
  'Access-Control-Expose-Headers': 'Content-Length, Content-Range',
  'Access-Control-Max-Age': '600',
};

interface Message {
  status: number;
  headers: Record<string, string | number>;
  chunks: Iterable<string | Buffer>;
  gapMs: number;
}

/** The part of a file that a `Range` header asks for. */
function sliceFile({ bytes, type }: FileReply, range: string | undefined): Message {
  const headers = { 'Content-Type': type, 'Accept-Ranges': 'bytes', 'Cache-Control': 'max-age=3600' };
  const whole = { status: 200, headers: { ...headers, 'Content-Length': bytes.length }, chunks: [bytes], gapMs: 0 };
  const match = /^bytes=(\d*)-(\d*)$/.exec(range ?? '');
  if (!match || (!match[1] && !match[2])) return whole;
  const start = match[1] ? Number(match[1]) : Math.max(0, bytes.length - Number(match[2]));
  const end = match[1] && match[2] ? Math.min(Number(match[2]), bytes.length - 1) : bytes.length - 1;
  if (start > end) {
    const refused = { ...headers, 'Content-Length': 0, 'Content-Range': `bytes */${bytes.length}` };
    return { status: 416, headers: refused, chunks: [], gapMs: 0 };
  }
  const part = bytes.subarray(start, end + 1);
  const partly = { 'Content-Length': part.length, 'Content-Range': `bytes ${start}-${end}/${bytes.length}` };
  return { status: 206, headers: { ...headers, ...partly }, chunks: [part], gapMs: 0 };
}

function asMessage(reply: Reply, status: number, range: string | undefined): Message {
  if (reply instanceof EventStream) {
    // Never with "Connection: close", which makes a cut stream look like a whole one.
    const headers = { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-store' };
    return { status, headers, chunks: reply.events, gapMs: reply.gapMs };
  }
  if (reply instanceof FileReply) return sliceFile(reply, range);
  const isText = reply instanceof TextReply;
  const bytes = Buffer.from(isText ? reply.text : JSON.stringify(reply));
  const headers = {
    'Content-Type': isText ? reply.type : 'application/json; charset=utf-8',
    'Cache-Control': 'no-store',
    'Content-Length': bytes.length,
  };
  return { status, headers, chunks: [bytes], gapMs: 0 };
}

/** Cuts the bytes inside a character of several bytes, so that readers must put it together again. */
function splitInsideCharacter(chunk: Buffer): Buffer[] {
  const lead = chunk.findIndex((byte) => byte >= 0xc0);
  return lead < 0 ? [chunk] : [chunk.subarray(0, lead + 1), chunk.subarray(lead + 1)];
}

interface Sending {
  response: ServerResponse;
  reply: Reply;
  status: number;
  range?: string;
  cors: boolean;
  disturbance?: Disturbance;
  closed: AbortSignal;
}

/** Resolves when the answer is out or the connection is gone. */
export async function send(sending: Sending): Promise<void> {
  const { response, reply, closed, disturbance = {} } = sending;
  const { close_after: closeAfter, stall_after: stallAfter } = disturbance;
  const pause = (ms: number, signal = closed) => wait(ms, undefined, { signal }).catch(() => {});
  // What was written still goes out before the connection ends.
  const cut = () => response.socket?.destroySoon();

  const { delay_ms: delayMs, released = closed } = disturbance;
  if (delayMs) await pause(delayMs, AbortSignal.any([closed, released]));
  if (closed.aborted) return;
  if (closeAfter === 0) return cut();

  const { status, headers, chunks, gapMs } = asMessage(reply, sending.status, sending.range);
  response.writeHead(status, { ...headers, ...(sending.cors ? CORS_HEADERS : {}) });
  response.flushHeaders();
  if (closeAfter === 'head') return cut();

  const gap = disturbance.gap_ms ?? gapMs;
  const eventLimit = typeof closeAfter === 'object' && 'events' in closeAfter ? closeAfter.events : Infinity;
  let bytesLeft = typeof closeAfter === 'object' && 'bytes' in closeAfter ? closeAfter.bytes : Infinity;
  let events = 0;
  for (const chunk of chunks) {
    if (events === stallAfter?.events) {
      await once(response, 'never', { signal: AbortSignal.any([closed, released]) }).catch(() => {});
    }
    if (events > 0 && gap > 0) await pause(gap);
    if (closed.aborted) return;
    if (events === eventLimit) return cut();
    events++;
    const bytes = typeof chunk === 'string' ? Buffer.from(chunk) : chunk;
    const parts = gap > 0 && events % 4 === 0 ? splitInsideCharacter(bytes) : [bytes];
    for (const [index, part] of parts.entries()) {
      if (index > 0) await pause(gap);
      const isTaken = response.write(part.subarray(0, bytesLeft));
      bytesLeft -= part.length;
      if (bytesLeft <= 0) return cut();
      if (!isTaken) await once(response, 'drain', { signal: closed }).catch(() => {});
    }
  }
  response.end();
}
