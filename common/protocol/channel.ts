// The one channel between a page and the back end, seen from either end: messages in, bytes out, and back.
import { Encoder } from 'cbor-x/index-no-eval';

/** The largest message, all its pieces together. */
export const MESSAGE_LIMIT = 256 * 1024 * 1024;

/** What a call fails with whose reply can't come any more */
export const CONNECTION_LOST = '与后台的连接已断开';

/** A text or byte buffer above this size travels ahead of its message in pieces, between which other messages pass. */
const PIECE_SIZE = 512 * 1024;

const WHOLE = 0;
const PIECE = 1;
const JOINED = 2;
const DROPPED = 3;

export type Message = unknown[];
type Path = (string | number)[];
type Large = string | Uint8Array;

interface Wire {
  send(bytes: Uint8Array): void;
  /** Settles once the wire has room for another piece. */
  drained(): Promise<void>;
}

const codec = new Encoder({ useRecords: false, mapsAsObjects: true, structuredClone: false, tagUint8Array: false });

class TooLarge extends RangeError {
  constructor() {
    super(`数据过大，一次最多传送 ${MESSAGE_LIMIT / 1024 / 1024} MB`);
  }
}

/** Takes large texts and buffers out of a value; what holds one is copied, the rest stays as it is. */
function takeOut(value: unknown, path: Path, taken: { path: Path; value: Large }[]): unknown {
  if (typeof value === 'string') {
    if (value.length <= PIECE_SIZE) return value;
    taken.push({ path, value });
    return null;
  }
  if (typeof value !== 'object' || value === null) return value;
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) {
    if (value.byteLength <= PIECE_SIZE || (ArrayBuffer.isView(value) && !(value instanceof Uint8Array))) return value;
    taken.push({ path, value: value instanceof Uint8Array ? value : new Uint8Array(value as ArrayBuffer) });
    return null;
  }
  if (Array.isArray(value)) {
    let copy: unknown[] | undefined;
    for (let index = 0; index < value.length; index++) {
      const kept = takeOut(value[index], [...path, index], taken);
      if (kept === value[index]) continue;
      copy ??= value.slice();
      copy[index] = kept;
    }
    return copy ?? value;
  }
  const record = value as Record<string, unknown>;
  let copy: Record<string, unknown> | undefined;
  for (const key of Object.keys(record)) {
    const kept = takeOut(record[key], [...path, key], taken);
    if (kept === record[key]) continue;
    copy ??= { ...record };
    copy[key] = kept;
  }
  return copy ?? value;
}

/** A message as one piece, whatever its size. */
export function pack(message: Message): Uint8Array {
  const bytes = codec.encode([WHOLE, message]);
  if (bytes.length > MESSAGE_LIMIT) throw new TooLarge();
  return bytes;
}

function* piecesOf(value: Large): Generator<Large> {
  let start = 0;
  while (start < value.length) {
    let end = Math.min(start + PIECE_SIZE, value.length);
    // A pair of surrogates is one character and must not be torn apart.
    if (typeof value === 'string' && end < value.length && (value.charCodeAt(end - 1) & 0xfc00) === 0xd800) end++;
    yield typeof value === 'string' ? value.slice(start, end) : value.subarray(start, end);
    start = end;
  }
}

/**
 * Sends messages over a wire. A small one has left when the call returns; of a large one the answer is a promise.
 * A message above the limit fails, and the wire stays usable.
 */
export function createSender(wire: Wire): (message: Message) => Promise<void> | undefined {
  let transfers = 0;

  async function sendInPieces(message: unknown, large: { path: Path; value: Large }[]) {
    if (large.reduce((sum, part) => sum + part.value.length, 0) > MESSAGE_LIMIT) throw new TooLarge();
    const transfer = ++transfers;
    let sent = 0;
    for (const [part, { value }] of large.entries()) {
      for (const piece of piecesOf(value)) {
        const bytes = codec.encode([PIECE, transfer, part, piece]);
        sent += bytes.length;
        if (sent > MESSAGE_LIMIT) {
          wire.send(codec.encode([DROPPED, transfer]));
          throw new TooLarge();
        }
        wire.send(bytes);
        await wire.drained();
      }
    }
    wire.send(codec.encode([JOINED, transfer, message, large.map(({ path }) => path)]));
  }

  return (message) => {
    const large: { path: Path; value: Large }[] = [];
    const rest = takeOut(message, [], large);
    if (large.length) return sendInPieces(rest, large);
    wire.send(pack(message));
  };
}

function join(pieces: Large[]): Large {
  if (typeof pieces[0] === 'string') return pieces.join('');
  const parts = pieces as Uint8Array[];
  const whole = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole;
}

function putBack(message: unknown, path: Path, value: Large) {
  let holder = message as Record<string | number, unknown>;
  for (const step of path.slice(0, -1)) holder = holder[step] as Record<string | number, unknown>;
  holder[path.at(-1) as string] = value;
}

/** Takes what arrives on a wire and hands on whole messages. */
export function createReceiver(receive: (message: Message) => void): (bytes: Uint8Array) => void {
  const transfers = new Map<number, Large[][]>();
  return (bytes) => {
    const [kind, ...rest] = codec.decode(bytes) as [number, ...unknown[]];
    if (kind === WHOLE) {
      receive(rest[0] as Message);
      return;
    }
    const transfer = rest[0] as number;
    if (kind === PIECE) {
      const [, part, piece] = rest as [number, number, Large];
      const parts = transfers.get(transfer) ?? [];
      transfers.set(transfer, parts);
      parts[part] ??= [];
      parts[part].push(piece);
      return;
    }
    const parts = transfers.get(transfer) ?? [];
    transfers.delete(transfer);
    if (kind === DROPPED) return;
    const [, message, paths] = rest as [number, Message, Path[]];
    for (const [index, path] of paths.entries()) putBack(message, path, join(parts[index] ?? []));
    receive(message);
  };
}

/** The first entry of every message. */
export const Kind = {
  /** page → back end: id, channel, arguments */
  call: 0,
  /** page → back end: channel, arguments */
  oneWay: 1,
  /** back end → page: id, succeeded, result or message */
  reply: 2,
  /** back end → page: event, payload */
  push: 3,
  /** back end → page: id, service, arguments */
  ask: 4,
  /** page → back end: id, succeeded, result or message */
  answer: 5,
  /** page → back end, first over every connection: the ids of the calls that it still waits for */
  hello: 6,
} as const;
