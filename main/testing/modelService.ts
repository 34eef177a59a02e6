// A cloud whose chat model says what the test has written.
import type { ServerResponse } from 'node:http';
import type { ModelMessage } from '#common/chat';
import { readJson, sendJson, startServer } from './httpServer';

interface ModelRequest {
  model: string;
  messages: ModelMessage[];
  tools?: { function: { name: string } }[];
}

export interface ScriptedAnswer {
  content?: string;
  /** Name and arguments of each call; their ids are `call-0`, `call-1` … */
  calls?: [name: string, args: unknown][];
}

export type Reply = ScriptedAnswer | ((response: ServerResponse, request: ModelRequest) => void);

export interface TestModel {
  url: string;
  stop(): void;
  /** All but those for titles and summaries, which are made in the background. */
  requests: ModelRequest[];
  /** One for each of these requests to come. */
  replies: Reply[];
  /** A text that it takes nowhere in a request. */
  refused?: string;
  /** Writes titles and summaries. */
  writeNote: (request: ModelRequest) => string;
}

const ASKS_FOR_NOTE = /起一个简短的中文标题|对话摘要助手/;

const event = (value: unknown) => `data: ${JSON.stringify(value)}\n\n`;

export function streamAnswer(response: ServerResponse, { content, calls = [] }: ScriptedAnswer): void {
  if (content) response.write(event({ choices: [{ delta: { content } }] }));
  const tool_calls = calls.map(([name, args], index) => ({
    index,
    id: `call-${index}`,
    function: { name, arguments: typeof args === 'string' ? args : JSON.stringify(args) },
  }));
  if (calls.length) response.write(event({ choices: [{ delta: { tool_calls } }] }));
  response.end('data: [DONE]\n\n');
}

export async function startTestModel(): Promise<TestModel> {
  const server = await startServer(async (request, response) => {
    if (request.url?.endsWith('/auth/refresh')) return sendJson(response, 401, {}); // it renews no login
    const body = await readJson<ModelRequest>(request);
    const isForNote = ASKS_FOR_NOTE.test(String(body.messages[0]?.content));
    if (!isForNote) model.requests.push(body);
    if (model.refused && JSON.stringify(body.messages).includes(model.refused))
      return sendJson(response, 400, { error: { message: 'inappropriate content', code: 'content_filter' } });
    if (isForNote) return streamAnswer(response, { content: model.writeNote(body) });
    const reply = model.replies.shift();
    if (typeof reply === 'function') reply(response, body);
    else if (reply) streamAnswer(response, reply);
    else sendJson(response, 500, { error: 'No test expected this request' });
  });
  const model: TestModel = { ...server, requests: [], replies: [], writeNote: () => '' };
  return model;
}
