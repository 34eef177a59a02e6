// The pages' connections: each belongs to a window, which outlives it.
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import { OTHER_INSTANCE } from '#common/protocol/boot';
import { MESSAGE_LIMIT } from '#common/protocol/channel';
import type { Visitor } from './access';
import type { ServerOptions } from './server';
import { type ConnectedWindow, createWindow } from './windows';

export interface Connections {
  accept(request: IncomingMessage, socket: Duplex, head: Buffer, visitor: Visitor): void;
  closeWindows(kind: Visitor): void;
}

export function createConnections(options: ServerOptions): Connections {
  const windows = new Map<string, ConnectedWindow>();
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MESSAGE_LIMIT + 1024, perMessageDeflate: false });

  function windowOf(id: string, visitor: Visitor): ConnectedWindow {
    const known = windows.get(id);
    if (known) return known;
    const opened = createWindow(id, visitor, options, () => windows.delete(id));
    windows.set(id, opened);
    options.windowOpened(opened);
    return opened;
  }

  return {
    accept(request, socket, head, visitor) {
      const query = new URL(request.url ?? '/', 'http://page').searchParams;
      sockets.handleUpgrade(request, socket, head, (connection) => {
        // The page was loaded from a process that has gone; it starts anew with this one.
        if (query.get('instance') !== options.instance) return connection.close(OTHER_INSTANCE);
        windowOf(`${visitor}:${query.get('window')}`, visitor).connect(connection, query.get('load') ?? '');
      });
    },
    closeWindows(kind) {
      for (const window of windows.values()) if (window.kind === kind) window.close();
    },
  };
}
