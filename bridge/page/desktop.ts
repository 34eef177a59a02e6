// The desktop layer as the pages see it.
import { HELD_FILES, type PageBoot } from '#common/protocol/boot';
import type { Connection } from './connection';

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
  const brought = new Map(Object.entries(boot.secrets));
  if (boot.kind === 'window') {
    Object.defineProperty(globalThis, Symbol.for(HELD_FILES), { value: (key: string) => held.get(key) });
  }
  return {
    platform: boot.platform,
    secrets: {
      async get(name) {
        const value = brought.get(name);
        if (!brought.delete(name)) return connection.call('desktop:getSecret', [name]) as Promise<string | null>;
        return value ?? null;
      },
      async set(name, value) {
        brought.delete(name);
        await connection.call('desktop:setSecret', [name, value]);
      },
      async remove(name) {
        brought.delete(name);
        await connection.call('desktop:removeSecret', [name]);
      },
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
