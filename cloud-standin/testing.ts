// What the tests of the stand-in share: a client that asks as the application does.
import { type CloudOptions, startCloud } from './index';

interface Question {
  method?: string;
  token?: string;
  headers?: Record<string, string>;
  /** Sent as JSON; a form as a form. */
  body?: unknown;
}

export async function startTestCloud(options: CloudOptions = {}) {
  const cloud = await startCloud({ port: 0, ...options });

  const fetchFrom = (path: string, { method, token, headers = {}, body }: Question = {}) => {
    const isForm = body instanceof FormData;
    return fetch(cloud.url + path, {
      method: method ?? (body === undefined ? 'GET' : 'POST'),
      headers: {
        ...(isForm ? {} : { 'Content-Type': 'application/json' }),
        ...(token ? { Authorization: `Bearer ${token}` } : {}),
        ...headers,
      },
      body: isForm ? body : JSON.stringify(body),
    });
  };

  /** The status and the parsed body of an answer. */
  const ask = async (path: string, question: Question = {}) => {
    const response = await fetchFrom(path, question);
    // biome-ignore lint/suspicious/noExplicitAny: answers have many shapes, and the expectations name them
    return { status: response.status, body: (await response.json()) as any };
  };

  /** A control request that must succeed. */
  const control = async (request: string, body?: unknown) => {
    const [method, path] = request.split(' ');
    const answer = await ask(`/_control${path}`, { method, body });
    if (answer.status !== 200) throw new Error(answer.body.error);
    return answer.body;
  };

  return {
    ...cloud,
    fetch: fetchFrom,
    ask,
    control,
    signIn: async (username = 'demo_user', password = 'demo1234'): Promise<string> =>
      (await ask('/api/auth/login', { body: { username, password } })).body.token,
    /** Answers what is asked there as usual, but only once the rules are deleted. */
    hold: (match: { method?: string; path: string }, times?: number) =>
      control('POST /rules', { match, times, then: { pass: true, delay_ms: 3_600_000 } }),
    /** Breaks off replies to what holds this text after so many events. They go on once the rules are deleted. */
    stallReply: (contains: string, events: number) =>
      control('POST /rules', {
        match: { path: '/api/gateway/chat/completions', contains },
        then: { pass: true, stall_after: { events } },
      }),
  };
}

export type TestCloud = Awaited<ReturnType<typeof startTestCloud>>;
