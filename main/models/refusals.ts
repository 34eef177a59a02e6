// Services refuse requests that others want just so, and say why. Each is asked again as it wants it.
import { createHash } from 'node:crypto';
import { type ChatRequest, type SentMessage, takeTurns } from './chatRequest';
import { LLMAnswerError } from './llmErrors';

interface Wish {
  /** What a service says that has it. */
  words: RegExp;
  fulfil(request: ChatRequest, isAboutPictures: boolean): ChatRequest;
}

const UNSEEN_PICTURE = '[图片：当前模型看不到]';
const NO_TOOLS = '当前模型不能调用工具：以上提到的工具这次都不可用。请直接用文字回答，做不到的事如实说明。';
/** What the documentation names for calls that another model made. */
const UNSIGNED = { google: { thought_signature: 'skip_thought_signature_validator' } };

const WISHES: Wish[] = [
  {
    words:
      /does not support tools|function call is not supported|--enable-auto-tool-choice|support tool use|requires --jinja/i,
    fulfil: (request) =>
      request.tools ? { ...request, tools: undefined, messages: addToSystem(request.messages, NO_TOOLS) } : request,
  },
  {
    words: /function tools with reasoning_effort/i,
    fulfil: (request) => (request.tools ? { ...request, reasoning_effort: 'none' } : request),
  },
  {
    words: /max_completion_tokens/,
    fulfil: ({ max_tokens, ...request }) => ({ ...request, max_completion_tokens: max_tokens }),
  },
  {
    words: /response_format|json mode/i,
    fulfil: (request) => ({ ...request, response_format: undefined }),
  },
  {
    words: /reasoning_content/,
    // An empty text would count as missing.
    fulfil: (request) =>
      withCalls(request, (message) => ({ ...message, reasoning_content: message.reasoning_content || ' ' })),
  },
  {
    words: /thought_signature/,
    fulfil: (request) => withCalls(request, signCalls),
  },
  {
    words: /tool call id.*length (of )?9/i,
    fulfil: shortenCallIds,
  },
  {
    // Where a model knows no tools, what another one did with them breaks the order too.
    words: /roles must alternate/i,
    fulfil: (request) => ({ ...request, messages: takeTurns(request.messages.flatMap(tellToolWork)) }),
  },
  {
    words:
      /unknown variant `image_url`|not a VLM|messages\.content\.type|unexpected item type in content|support image input|image input (is )?not supported|not a multimodal model/i,
    fulfil: hidePictures,
  },
];

/** What each service has refused since the start, by its address and model. */
const known = new Map<string, Set<Wish>>();

export async function sendAsWanted<Answer>(
  { address, isAboutPictures = false }: { address: string; isAboutPictures?: boolean },
  request: ChatRequest,
  send: (body: string) => Promise<Answer>,
): Promise<Answer> {
  const toBody = (wishes: Set<Wish>) =>
    toWellFormedJson(
      WISHES.filter((wish) => wishes.has(wish)).reduce((sent, wish) => wish.fulfil(sent, isAboutPictures), request),
    );
  const wishes = new Set(known.get(address));
  let body = toBody(wishes);
  for (;;) {
    try {
      const answer = await send(body);
      known.set(address, new Set([...(known.get(address) ?? []), ...wishes]));
      return answer;
    } catch (error) {
      if (!(error instanceof LLMAnswerError && error.isRefusal)) throw error;
      for (const wish of WISHES) if (wish.words.test(error.message)) wishes.add(wish);
      const next = toBody(wishes);
      if (next === body) throw error;
      body = next;
    }
  }
}

/** Many services refuse half a character, such as an emoji that was cut. */
function toWellFormedJson(request: ChatRequest): string {
  return JSON.stringify(request, (_key, value) => (typeof value === 'string' ? value.toWellFormed() : value));
}

function addToSystem([first, ...others]: SentMessage[], text: string): SentMessage[] {
  if (first?.role !== 'system') return [{ role: 'system', content: text }, ...(first ? [first] : []), ...others];
  return [{ ...first, content: `${first.content}\n\n${text}` }, ...others];
}

function withCalls(request: ChatRequest, change: (message: SentMessage) => SentMessage): ChatRequest {
  return { ...request, messages: request.messages.map((message) => (message.tool_calls ? change(message) : message)) };
}

/** Calls that the model made itself go back as they came: of several at once, it signs only the first. */
function signCalls(message: SentMessage): SentMessage {
  if (message.tool_calls?.some(({ extra_content }) => extra_content)) return message;
  return { ...message, tool_calls: message.tool_calls?.map((call) => ({ ...call, extra_content: UNSIGNED })) };
}

/** Mistral's models take ids of nine letters and digits only. */
function shortenCallIds(request: ChatRequest): ChatRequest {
  const shorten = (id: string) =>
    /^[a-z\d]{9}$/i.test(id) ? id : createHash('sha256').update(id).digest('hex').slice(0, 9);
  const messages = request.messages.map((message) => ({
    ...message,
    tool_calls: message.tool_calls?.map((call) => ({ ...call, id: shorten(call.id) })),
    tool_call_id: message.tool_call_id === undefined ? undefined : shorten(message.tool_call_id),
  }));
  return { ...request, messages };
}

function tellToolWork(message: SentMessage): SentMessage[] {
  const { role, content, tool_calls } = message;
  if (role === 'tool') return [{ role: 'user', content: `[工具的结果]\n${content}` }];
  if (tool_calls) return content ? [{ role, content }] : [];
  return [message];
}

function hidePictures(request: ChatRequest, isAboutPictures: boolean): ChatRequest {
  const messages = request.messages.map((message) => {
    if (!Array.isArray(message.content)) return message;
    const content = message.content.map((part) => {
      if (part.type !== 'image_url') return part;
      if (isAboutPictures) throw new Error('当前模型不支持图片，请换一个视觉模型');
      return { type: 'text' as const, text: UNSEEN_PICTURE };
    });
    return { ...message, content };
  });
  return { ...request, messages };
}
