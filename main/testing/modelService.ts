// A cloud whose chat model says what the test has written.
import type { ServerResponse } from 'node:http';
import type { ModelMessage } from '#common/chat';
import { readJson, sendJson, startServer } from './httpServer';

interface ModelRequest {
  model: string;
  stream: boolean;
  messages: ModelMessage[];
  tools?: { function: { name: string } }[];
}

export interface ScriptedAnswer {
  content?: string;
  /** Name and arguments of each call; their ids are `call-0`, `call-1` … */
  calls?: [name: string, args: unknown][];
}

type Reply = ScriptedAnswer | ((response: ServerResponse, request: ModelRequest) => void);

export interface TestModel {
  url: string;
  stop(): void;
  /** The streamed requests, which are those of chat turns. */
  requests: ModelRequest[];
  /** One for each streamed request to come. */
  replies: Reply[];
  /** Answers titles, summaries and other questions without a stream. */
  answerWhole: (request: ModelRequest) => string;
}

const event = (value: unknown) => `data: ${JSON.stringify(value)}\n\n`;

function streamAnswer(response: ServerResponse, { content, calls = [] }: ScriptedAnswer): void {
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
    const body = await readJson<ModelRequest>(request);
    if (!body.stream) return sendJson(response, 200, { choices: [{ message: { content: model.answerWhole(body) } }] });
    model.requests.push(body);
    const reply = model.replies.shift();
    if (typeof reply === 'function') reply(response, body);
    else if (reply) streamAnswer(response, reply);
    else sendJson(response, 500, { error: 'No test expected this request' });
  });
  const model: TestModel = { ...server, requests: [], replies: [], answerWhole: () => '' };
  return model;
}
