// A page for unit tests: its globals and a cloud that answers as each test says.
import { vi } from 'vitest';

export interface Asked {
  method: string;
  path: string;
  headers: Headers;
  body: unknown;
}

export interface TestPage {
  /** What the cloud was asked, oldest first */
  asked: Asked[];
  /** What the pages pushed to the back end, by operation */
  pushed: Record<string, unknown[]>;
  /**
   * `secrets` and `stored` are the very maps behind the stubbed globals: a test can fill them
   * beforehand and look into them afterwards.
   */
  secrets: Map<string, string>;
  stored: Map<string, string>;
  window: EventTarget;
  document: EventTarget & { hidden: boolean };
}

export type CloudAnswer = (asked: Asked) => Response | Promise<Response>;

export const json = (status: number, body: unknown) => Response.json(body, { status });

/**
 * The globals stay replaced until the test calls `vi.unstubAllGlobals`. Code that reads one of
 * them while it is being set up must run after this.
 */
export function openTestPage(answer: CloudAnswer, config: Partial<typeof runtimeConfig> = {}): TestPage {
  const page: TestPage = {
    asked: [],
    pushed: {},
    secrets: new Map(),
    stored: new Map(),
    window: new EventTarget(),
    document: Object.assign(new EventTarget(), { hidden: false }),
  };
  // Makes a recorder for one operation: each call appends its argument to that operation's list,
  // which first appears with the first call.
  const push = (operation: string) => async (value: unknown) => {
    page.pushed[operation] = [...(page.pushed[operation] ?? []), value];
  };
  const { stored, secrets } = page;
  vi.stubGlobal('window', page.window);
  vi.stubGlobal('document', page.document);
  vi.stubGlobal('runtimeConfig', { apiDomain: 'http://cloud', oemProjectKey: '', appName: '', ...config });
  vi.stubGlobal('localStorage', {
    // A browser gives null, not undefined, for an unknown key, and so does this.
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
  vi.stubGlobal('desktop', {
    secrets: {
      get: async (name: string) => secrets.get(name) ?? null,
      // `void` drops the map that `set` returns, so the promise resolves to undefined.
      set: async (name: string, value: string) => void secrets.set(name, value),
      remove: async (name: string) => void secrets.delete(name),
    },
  });
  vi.stubGlobal('api', {
    cloud: {
      // One call is recorded under two operations, 'token' and 'account'; without an account,
      // undefined is pushed there.
      setToken: (token: string, account?: number) => Promise.all([push('token')(token), push('account')(account)]),
      setPermissions: push('permissions'),
      setModels: push('models'),
      setEmbeddingModels: push('embeddingModels'),
      setPreferredEmbeddingModel: push('preferred'),
      getDeviceId: async () => 'device',
    },
    settings: { invoke: async () => 'embed' },
  });
  vi.stubGlobal('fetch', async (url: string, { method, headers, body, signal }: RequestInit) => {
    const path = url.replace('http://cloud/api', '');
    const asked = { method: method ?? 'GET', path, headers: new Headers(headers), body };
    page.asked.push(asked);
    // Rejects with the signal's reason when the caller aborts. Without a signal it stays pending,
    // and the answer alone settles the race below.
    const aborted = new Promise<never>((_answer, fail) => {
      signal?.addEventListener('abort', () => fail(signal.reason));
    });
    return Promise.race([answer(asked), aborted]);
  });
  return page;
}
