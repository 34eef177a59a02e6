// What the back end says to one load of a page: in its order over a socket, and kept for the next socket without one.

import type { WebSocket } from 'ws';
import { messageOf } from '#common/errors';
import { createSender, Kind, MESSAGE_LIMIT, type Message, pack } from '#common/protocol/channel';

export interface Outlet {
  /** Over this socket from now on; first goes what was kept. */
  connect(socket: WebSocket): void;
  send(message: Message): void;
}

/** `limit` is the number of bytes that are kept. */
export function createOutlet(limit = MESSAGE_LIMIT): Outlet {
  let kept: Uint8Array[] = [];
  let size = 0;
  let send: (message: Message) => void = keep;

  function keep(message: Message) {
    const bytes = pack(message);
    if (size + bytes.length > limit) throw new RangeError('too much is kept for a page without a connection');
    kept.push(bytes);
    size += bytes.length;
  }

  return {
    connect(socket) {
      for (const bytes of kept) socket.send(bytes);
      kept = [];
      size = 0;
      send = sendOver(socket, keep);
    },
    send: (message) => send(message),
  };
}

/**
 * Pushes keep their order, and no reply overtakes a push that was sent before it. A large reply goes its own way,
 * so that what comes later need not wait for it.
 */
function sendOver(socket: WebSocket, keep: (message: Message) => void): (message: Message) => void {
  let room: Promise<void> = Promise.resolve();
  const send = createSender({
    send(bytes) {
      if (socket.readyState !== socket.OPEN) return;
      room = new Promise((done) => socket.send(bytes, () => done()));
    },
    drained: () => room,
  });
  let pushes: Promise<void> | undefined;

  function sendNow(message: Message): Promise<void> | undefined {
    const [kind, call] = message;
    const failed = (error: unknown) => {
      if (kind === Kind.reply) send([Kind.reply, call, false, messageOf(error)]);
      else console.error(`[bridge] a push was dropped: ${messageOf(error)}`);
    };
    try {
      if (socket.readyState !== socket.OPEN) keep(message);
      else return send(message)?.catch(failed);
    } catch (error) {
      failed(error);
    }
  }

  return (message) => {
    const isPush = message[0] === Kind.push;
    if (!pushes) {
      const sending = sendNow(message);
      if (isPush && sending) waitFor(sending);
    } else if (isPush) waitFor(pushes.then(() => sendNow(message)));
    else pushes.then(() => void sendNow(message));
  };

  function waitFor(sending: Promise<void>) {
    pushes = sending;
    sending.then(() => {
      if (pushes === sending) pushes = undefined;
    });
  }
}
