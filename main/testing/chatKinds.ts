// What chat services refuse and send, each in its own way. They have a tool called twice, and talk about anything else.
import type { ServerResponse } from 'node:http';
import { isDeepStrictEqual } from 'node:util';
import { parseRecord } from '#common/loose';
import type { Refusal, ServiceKind } from './serviceKind';

interface SentMessage {
  role: string;
  content: string | null | { type: string; text?: string }[];
  tool_calls?: { id: string; function: { arguments: string }; extra_content?: unknown }[];
  tool_call_id?: string;
  reasoning_content?: string;
  reasoning_details?: unknown;
}

export interface ChatBody {
  messages: SentMessage[];
  stream?: boolean;
  tools?: unknown[];
  max_tokens?: number;
  response_format?: unknown;
  reasoning_effort?: string;
}

/** What a kind sends beside its calls: fields of the message in pieces, and of the call itself. */
interface Thoughts {
  pieces?: object[];
  extra_content?: unknown;
}

/**
 * Anything falsy lets the body pass; a refusal is the pair of status and JSON body.
 */
type Rule = (body: ChatBody) => Refusal | false | undefined;

/**
 * The shape that many kinds share. Those that answer differently write their pair out in `KINDS`.
 */
const error = (status: number, message: string): Refusal => [
  status,
  { error: { message, type: 'invalid_request_error' } },
];
const withCalls = ({ messages }: ChatBody) => messages.filter(({ tool_calls }) => tool_calls);
/**
 * Content that is plain text or null has no parts and adds nothing.
 */
const partsOf = ({ messages }: ChatBody) => messages.flatMap(({ content }) => (Array.isArray(content) ? content : []));
/**
 * `replyTo` gives its calls ids such as "own-2". Another beginning marks a call in the history
 * that did not come from here, and for those the rules ask something else. The first call speaks
 * for the whole message.
 */
const isOwn = ({ tool_calls }: SentMessage) => tool_calls?.[0]?.id.startsWith('own') ?? false;

/**
 * A message with calls of our own has to bring back exactly the reasoning that was streamed with
 * it, joined to "想一想". For one from elsewhere any text will do, as long as it is not empty.
 */
const wantsReasoning =
  (message: string): Rule =>
  (body) =>
    withCalls(body).some((sent) => (isOwn(sent) ? sent.reasoning_content !== '想一想' : !sent.reasoning_content)) &&
    error(400, message);

/**
 * One image in any message is enough, also in an old one: the whole history is looked through.
 */
const seesNothing =
  (refusal: Refusal): Rule =>
  (body) =>
    partsOf(body).some(({ type }) => type === 'image_url') && refusal;

/**
 * An empty list of tools is refused as well, since an array is truthy; the member has to be left
 * out.
 */
const callsNothing =
  (refusal: Refusal): Rule =>
  ({ tools }) =>
    tools && refusal;

/** As the models' own templates do it: some have no place for tools at all. */
const wantsTurns =
  (message: string, { knowsTools }: { knowsTools: boolean }): Rule =>
  ({ messages }) =>
    messages
      .filter(({ role, tool_calls }) => role !== 'system' && !(knowsTools && (role === 'tool' || tool_calls)))
      .some(({ role }, index) => role !== ['user', 'assistant'][index % 2]) && error(400, message);

/**
 * Arrives in two pieces, so a client that keeps just the first or the last fails `wantsReasoning`.
 */
const REASONING: Thoughts = { pieces: [{ reasoning_content: '想' }, { reasoning_content: '一想' }] };
/**
 * Each entry travels in a delta of its own, and all carry the index 0.
 */
const DETAILS: Thoughts = {
  pieces: [
    { type: 'reasoning.text', text: '想', index: 0 },
    { type: 'reasoning.text', text: '一想', index: 0 },
    { type: 'reasoning.text', signature: 's', index: 0 },
    { type: 'reasoning.encrypted', data: 'd', index: 0 },
  ].map((piece) => ({ reasoning_details: [piece] })),
};
/**
 * What a client has to make of `DETAILS`: the texts joined and the signature added to them, but
 * the encrypted entry kept apart. Joining by index alone would melt all four into one and be
 * refused.
 */
const JOINED_DETAILS = [
  { type: 'reasoning.text', text: '想一想', signature: 's', index: 0 },
  { type: 'reasoning.encrypted', data: 'd', index: 0 },
];
/**
 * Sent with our own call and expected back unchanged on it.
 */
const SIGNED = { google: { thought_signature: 'signed' } };
/**
 * Expected on calls that did not come from here and so have no signature to return.
 */
const UNSIGNED = { google: { thought_signature: 'skip_thought_signature_validator' } };

/**
 * The order within `rules` matters, as the first refusal is the one reported. `thoughts` accompany
 * calls and not the plain closing text.
 */
const KINDS: Record<string, { rules: Rule[]; thoughts?: Thoughts }> = {
  MiniMax: {
    rules: [
      ({ messages }) =>
        messages.filter(({ role }) => role === 'system').length > 1 &&
        error(400, 'invalid params, invalid chat setting (2013)'),
    ],
  },
  'Qwen on vLLM': {
    rules: [
      ({ messages }) =>
        messages.slice(1).some(({ role }) => role === 'system') &&
        error(400, 'System message must be at the beginning.'),
    ],
  },
  DeepSeek: {
    thoughts: REASONING,
    rules: [
      seesNothing(
        error(
          400,
          'Failed to deserialize the JSON body into the target type: messages[1]: unknown variant `image_url`, expected `text`',
        ),
      ),
      wantsReasoning('The `reasoning_content` in the thinking mode must be passed back to the API.'),
    ],
  },
  Kimi: {
    thoughts: REASONING,
    rules: [
      wantsReasoning('thinking is enabled but reasoning_content is missing in assistant tool call message at index 2'),
      (body) =>
        (partsOf(body).some(({ text }) => text === '') || withCalls(body).some(({ content }) => content === '')) &&
        error(400, 'Invalid request: text content is empty'),
    ],
  },
  Gemini: {
    thoughts: { extra_content: SIGNED },
    rules: [
      (body) =>
        withCalls(body).some(
          (sent) =>
            !sent.tool_calls?.every((call) => isDeepStrictEqual(call.extra_content, isOwn(sent) ? SIGNED : UNSIGNED)),
        ) && [
          400,
          [{ error: { code: 400, message: 'Function call is missing a thought_signature in functionCall parts.' } }],
        ],
    ],
  },
  'Claude on OpenRouter': {
    thoughts: DETAILS,
    rules: [
      (body) =>
        withCalls(body).some(
          (sent) => !isDeepStrictEqual(sent.reasoning_details, isOwn(sent) ? JOINED_DETAILS : undefined),
        ) && error(400, 'Expected `thinking` or `redacted_thinking`, but found `tool_use`'),
    ],
  },
  'GPT-5.6': {
    rules: [
      ({ tools, reasoning_effort }) =>
        tools &&
        reasoning_effort !== 'none' &&
        error(
          400,
          "Function tools with reasoning_effort are not supported for gpt-5.6 in /v1/chat/completions. To use function tools, use /v1/responses or set reasoning_effort to 'none'.",
        ),
      ({ max_tokens }) =>
        max_tokens !== undefined &&
        error(
          400,
          "Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead.",
        ),
    ],
  },
  'LM Studio': {
    rules: [
      ({ response_format }) =>
        response_format !== undefined && [400, { error: "'response_format.type' must be 'json_schema' or 'text'" }],
    ],
  },
  DashScope: {
    rules: [
      ({ stream }) => !stream && error(400, 'parameter.enable_thinking must be set to false for non-streaming calls'),
      ({ response_format }) =>
        response_format !== undefined && error(400, 'Json mode response is not supported when enable_thinking is true'),
      (body) =>
        withCalls(body).some(({ tool_calls }) => !tool_calls?.every((call) => parseRecord(call.function.arguments))) &&
        error(400, 'The "function.arguments" parameter of the code model must be in JSON format.'),
      seesNothing(error(400, 'Unexpected item type in content')),
    ],
  },
  Ollama: { rules: [callsNothing(error(400, 'gemma3:4b does not support tools'))] },
  SiliconFlow: {
    rules: [
      callsNothing([400, { code: 20037, message: 'Function call is not supported for this model', data: null }]),
      seesNothing([400, { code: 20041, message: 'The model is not a VLM (Vision Language Model)', data: null }]),
    ],
  },
  'a small model on vLLM': {
    rules: [
      callsNothing(
        error(400, '"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set'),
      ),
      seesNothing(error(400, 'qwen3 is not a multimodal model')),
    ],
  },
  'a small model on OpenRouter': {
    rules: [
      callsNothing(error(404, 'No endpoints found that support tool use')),
      seesNothing(error(404, 'No endpoints found that support image input')),
    ],
  },
  'Gemma 2 on vLLM': {
    rules: [
      callsNothing(
        error(400, '"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set'),
      ),
      wantsTurns('Conversation roles must alternate user/assistant/user/assistant/...', { knowsTools: false }),
    ],
  },
  Mistral: {
    rules: [
      wantsTurns(
        'After the optional system message, conversation roles must alternate user and assistant roles except for tool calls and results.',
        { knowsTools: true },
      ),
      ({ messages }) => {
        // Calls and answers are compared by position, so both lists keep the order of the
        // messages.
        const called = messages.flatMap(({ tool_calls = [] }) => tool_calls.map(({ id }) => id));
        // The default of an empty list makes `flatMap` skip messages that answer no call.
        const answered = messages.flatMap(({ tool_call_id = [] }) => tool_call_id);
        // An id passes with exactly nine letters or digits and an answer at the same place.
        // "own-2" fails for its hyphen and its length, so our ids have to be rewritten in both
        // call and answer. Calls a, b answered as b, a fail as well, and so does a call without an
        // answer.
        const odd = called.find((id, index) => !/^[a-zA-Z0-9]{9}$/.test(id) || answered[index] !== id);
        return (
          odd !== undefined && error(400, `Tool call id was ${odd} but must be a-z, A-Z, 0-9, with a length of 9.`)
        );
      },
    ],
  },
  Zhipu: { rules: [seesNothing([400, { error: { code: '1210', message: 'messages.content.type 参数非法' } }])] },
  Ark: { rules: [seesNothing(error(400, 'Model do not support image input'))] },
  Moonshot: { rules: [seesNothing(error(400, 'Image input not supported for model'))] },
  'llama.cpp': { rules: [seesNothing(error(500, 'image input is not supported'))] },
  'llama.cpp without templates': { rules: [callsNothing(error(500, 'tools param requires --jinja flag'))] },
};

export const CHAT_KINDS = Object.keys(KINDS);

/**
 * A name that is not in `KINDS` gives a service that refuses nothing and sends no thoughts.
 */
export function chatKind(name: string): ServiceKind<ChatBody> {
  const { rules, thoughts } = KINDS[name] ?? { rules: [] };
  return {
    name,
    // Each rule sees the body, and then the first refusal in their order counts. DashScope, asked
    // for JSON without streaming, therefore complains about the streaming.
    refuse: (body) => rules.map((rule) => rule(body)).find((refusal) => refusal) || undefined,
    // Streams whatever `stream` says in the body; a kind that minds has a rule for it.
    answer: (body, response) => stream(response, replyTo(body, thoughts)),
  };
}

/**
 * Keeps no state and reads from the history how far the talk has come. With tools, a system
 * message and a question containing "查", the first reply is the call "own-2". With that call and
 * its result added, the second is "own-4" with broken arguments. After two rounds it closes with
 * text.
 */
function replyTo({ messages, tools }: ChatBody, { pieces = [], extra_content }: Thoughts = {}): object[] {
  // Counted from the last user message on, so calls made for an earlier question do not use up the
  // two rounds.
  const asked = messages.slice(messages.findLastIndex(({ role }) => role === 'user'));
  const rounds = asked.filter(({ tool_calls }) => tool_calls).length;
  // As JSON, so that a plain text and a list of parts can be searched in the same way.
  const text = JSON.stringify(asked[0]?.content);
  // The closing text opens its think tag in one delta and closes it in the next, so a reader that
  // looks at single deltas misses the pair.
  if (!tools || !text.includes('查') || rounds === 2)
    return [{ content: '<think>用户让我' }, { content: '</think>\n好的' }];
  // The second time it writes its arguments badly.
  const called = { name: 'file_ops', arguments: rounds ? '{"action":' : '{"action":"list","path":"."}' };
  // Thoughts go ahead in deltas of their own, while the call comes whole in one. The history grows
  // with each round, which keeps the ids apart. Without `extra_content` the field is undefined and
  // JSON leaves it out.
  return [...pieces, { tool_calls: [{ index: 0, id: `own-${messages.length}`, function: called, extra_content }] }];
}

/**
 * Server-sent events: the blank line ends each one, and "[DONE]" tells the client that no more
 * will come.
 */
function stream(response: ServerResponse, deltas: object[]): void {
  for (const delta of deltas) response.write(`data: ${JSON.stringify({ choices: [{ delta }] })}\n\n`);
  response.end('data: [DONE]\n\n');
}
