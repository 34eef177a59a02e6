// Takes requests in, and answers each by the common rules.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { checkControlCaller } from '../control';
import { settle } from '../settle';
import type { Cloud } from '../state';
import { type Body, readBody, readLeniently } from './body';
import { Call } from './call';
import { errorBody, errorText, Refusal } from './errors';
import { type Reply, TextReply } from './reply';
import type { RuleAnswer } from './rules';
import { CORS_HEADERS, send } from './send';

interface Answer {
  status: number;
  reply: Reply;
}

/** What a rule answers by itself. */
function ruleAnswer(rule: RuleAnswer, path: string): Answer {
  const status = rule.status ?? 200;
  if (rule.text !== undefined) {
    const isPage = rule.text.trimStart().startsWith('<');
    return { status, reply: new TextReply(rule.text, isPage ? undefined : 'text/plain; charset=utf-8') };
  }
  return { status, reply: (rule.body as object | undefined) ?? errorBody(path, errorText(status, path)) };
}

function refusalAnswer(error: unknown, path: string): Answer {
  if (error instanceof Refusal) return { status: error.status, reply: errorBody(path, error.message, error.extra) };
  console.error(error);
  return { status: 500, reply: errorBody(path, errorText(500, path)) };
}

async function handle(call: Call, method: string): Promise<Reply> {
  const { cloud, path } = call;
  const route = cloud.router.find(method, path);
  if (!route) {
    console.error(`Nothing answers ${method} ${path}`);
    throw new Refusal(404, errorText(404, path));
  }
  settle(cloud.state);
  return route.handler(call, ...route.params);
}

const NO_BODY: Body = { bytes: Buffer.alloc(0) };

/** Answers one request, and tells what became of it in a line for the console. */
export async function answerRequest(cloud: Cloud, request: IncomingMessage, response: ServerResponse): Promise<string> {
  const { method = 'GET', headers } = request;
  const [path = '/', search] = (request.url ?? '/').split('?');
  const query = new URLSearchParams(search);
  const isControl = path.startsWith('/_control');
  const closing = new AbortController();
  response.on('close', () => closing.abort());
  const closed = closing.signal;

  if (method === 'OPTIONS' && !isControl) {
    response.writeHead(204, CORS_HEADERS).end();
    return '';
  }
  const entry = isControl ? undefined : cloud.log.add({ method, path, query: Object.fromEntries(query), headers });
  let answer: Answer;
  let rule: RuleAnswer | undefined;
  try {
    if (isControl) checkControlCaller(method, headers.host ?? '', headers['content-type'] ?? '');
    const body = method === 'GET' ? NO_BODY : await readBody(request);
    if (entry) {
      cloud.log.addBody(entry, body);
      rule = cloud.rules.take(method, path, () => (body.form ? [...body.form.values()] : readLeniently(body.bytes)));
    }
    const call = new Call({ path, query, headers, ...body, cloud, closed });
    answer = rule && !rule.pass ? ruleAnswer(rule, path) : { status: 200, reply: await handle(call, method) };
  } catch (error) {
    if (closed.aborted) return '';
    answer = refusalAnswer(error, path);
  }
  const isSilent = rule?.close_after === 0;
  if (entry && !isSilent) entry.status = answer.status;
  await send({ response, ...answer, range: headers.range, cors: !isControl, disturbance: rule, closed });
  return `${method} ${path} ${isSilent ? 'cut' : answer.status}`;
}
