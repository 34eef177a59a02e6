// The desktop layer as the pages see it.
import { HELD_FILES, type PageBoot } from '../../common/boot.js';
import type { Connection } from './connection.js';

export interface PageDesktop {
  /** The system's name; "win32" only where the system draws the window's buttons over the page. */
  platform: string;
  /** Named secrets in the system's protected storage. */
  secrets: {
    get(name: string): Promise<string | null>;
    set(name: string, value: string): Promise<void>;
    remove(name: string): Promise<void>;
  };
  /** The absolute path of a chosen or dropped file, "" where there is none. */
  pathOf(file: File): Promise<string>;
}

export function createPageDesktop(connection: Connection, boot: PageBoot): PageDesktop {
  const held = new Map<string, File>();
  if (boot.kind === 'window') {
    Object.defineProperty(globalThis, Symbol.for(HELD_FILES), { value: (key: string) => held.get(key) });
  }
  return {
    platform: boot.platform,
    secrets: {
      get: (name) => connection.call('desktop:getSecret', [name]) as Promise<string | null>,
      set: (name, value) => connection.call('desktop:setSecret', [name, value]) as Promise<void>,
      remove: (name) => connection.call('desktop:removeSecret', [name]) as Promise<void>,
    },
    async pathOf(file) {
      if (boot.kind === 'tab') return '';
      const key = crypto.randomUUID();
      held.set(key, file);
      try {
        return (await connection.call('desktop:pathOf', [key])) as string;
      } finally {
        held.delete(key);
      }
    },
  };
}
