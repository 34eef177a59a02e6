// Real services refuse what others take. A kind of service is a row of a table: what it looks at, and its own words.
import type { ServerResponse } from 'node:http';
import { readJson, sendJson, startServer, type TestServer } from './httpServer';

export type Refusal = [status: number, body: unknown];

export interface ServiceKind<Body> {
  name: string;
  /** What is wrong with a request; nothing for one that it takes. */
  refuse(body: Body): Refusal | undefined;
  answer(body: Body, response: ServerResponse): void;
}

export interface KindServer<Body> extends TestServer {
  /** What it has taken. */
  requests: Body[];
  /** What it has refused, in its own words. */
  refusals: string[];
}

/** Serves one interface, such as "/v1/chat/completions", and has no other. */
export async function startServiceKind<Body>(path: string, kind: ServiceKind<Body>): Promise<KindServer<Body>> {
  const requests: Body[] = [];
  const refusals: string[] = [];
  const server = await startServer(async (request, response) => {
    if (request.url !== path) return sendJson(response, 404, { error: `No ${request.url} here` });
    const body = await readJson<Body>(request);
    const refusal = kind.refuse(body);
    if (refusal) {
      refusals.push(JSON.stringify(refusal[1]));
      return sendJson(response, ...refusal);
    }
    requests.push(body);
    kind.answer(body, response);
  });
  return { ...server, requests, refusals };
}
