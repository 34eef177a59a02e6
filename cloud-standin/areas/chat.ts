// Chat completions, at once or as a stream, and the queue of replies that tests prepare.
import { holdsText } from '../http/body';
import type { Call, Routes } from '../http/call';
import { readControl } from '../http/controlFields';
import { Refusal } from '../http/errors';
import { type Check, isFlag, isNumber, isRecord, isText, listOf, optional } from '../http/fields';
import { EventStream } from '../http/reply';
import { newId } from '../ids';
import { chargeHold } from '../wallet';
import { askedNote, type ChatMessage, type ChatReply, replyTo, type ToolCall, textOf } from './chatReplies';
import { countTokens, findModel, holdCost, releaseWhenClosed } from './gateway';
import { accountOf } from './signIn';

/**
 * Entries wait in `call.state.replies`: `queueReplies` puts them there and `takeQueued` removes
 * them, so one entry answers one request.
 */
export interface QueuedReply extends ChatReply {
  /** Waits for a request with this text. */
  contains?: string;
}

/**
 * Added for each message on top of its text, so even an empty message counts as 4.
 */
const TOKENS_OF_A_MESSAGE = 4;
/**
 * A flat amount for each `image_url` part, whatever the size of the picture.
 */
const TOKENS_OF_A_PICTURE = 600;

const isPart = (value: unknown): value is Record<string, unknown> => isRecord(value) && isText(value.type);
/**
 * `?? undefined` lets a null content pass as a missing one; otherwise it must be text or a list of
 * parts.
 */
const isMessage: Check<ChatMessage> = (value): value is ChatMessage =>
  isRecord(value) &&
  isText(value.role) &&
  (optional(isText)(value.content ?? undefined) || listOf(isPart)(value.content));

/** The first queued reply that fits. One without a text is for nothing that is asked in the background. */
function takeQueued(call: Call, messages: ChatMessage[]): ChatReply | undefined {
  const { replies } = call.state;
  // The queue is searched from its front, so order decides between several that fit. A reply with
  // `contains` is matched against background requests too; only those without it are kept from
  // them.
  const index = replies.findIndex(({ contains }) =>
    contains === undefined ? !askedNote(messages) : holdsText(messages, contains),
  );
  // `splice` removes the reply as it returns it. When nothing fits, undefined lets `complete` fall
  // back on `replyTo`.
  return index < 0 ? undefined : replies.splice(index, 1)[0];
}

/** Pieces of about 20 characters, none of them cut apart. */
function cutInPieces(text: string): string[] {
  // The `u` flag makes the pattern count whole code points, so an emoji is not split into halves,
  // and `[\s\S]` takes in line breaks. 45 letters give pieces of 20, 20 and 5; an empty text
  // matches nothing and gives an empty list.
  return text.match(/[\s\S]{1,20}/gu) ?? [];
}

function callsForClient(toolCalls: ToolCall[], id: string) {
  return toolCalls.map((toolCall, index) => ({ id: `call_${id}_${index}`, type: 'function', function: toolCall }));
}

/** The deltas of a streamed reply: its text in pieces, then each tool call with its arguments in pieces. */
function* deltasOf({ content, toolCalls }: ChatReply, id: string): Iterable<object> {
  yield { role: 'assistant', content: '' };
  for (const piece of cutInPieces(content)) yield { content: piece };
  // `head` carries the id and the type, which go out once with the name. The later pieces hold
  // only `index`, and by that a client joins them to their call.
  for (const [index, { function: called, ...head }] of callsForClient(toolCalls, id).entries()) {
    yield { tool_calls: [{ index, ...head, function: { name: called.name, arguments: '' } }] };
    for (const piece of cutInPieces(called.arguments)) {
      yield { tool_calls: [{ index, function: { arguments: piece } }] };
    }
  }
}

function usageOf(messages: ChatMessage[], { content, toolCalls }: ChatReply) {
  const parts = messages.flatMap((message) => (Array.isArray(message.content) ? message.content : []));
  const pictures = parts.filter(({ type }) => type === 'image_url').length;
  // "hello world" has 11 characters, so 3 tokens, and counts as 7 with the 4 for its message. A
  // picture beside it makes that 607.
  const texts = messages.reduce((sum, message) => sum + countTokens(textOf(message)) + TOKENS_OF_A_MESSAGE, 0);
  const prompt_tokens = texts + pictures * TOKENS_OF_A_PICTURE;
  const completion_tokens = countTokens(content + toolCalls.map((call) => call.name + call.arguments).join(''));
  return { prompt_tokens, completion_tokens, total_tokens: prompt_tokens + completion_tokens };
}

async function complete(call: Call): Promise<object> {
  const account = accountOf(call);
  const fields = call.fields({
    model: isText,
    messages: listOf(isMessage),
    stream: optional(isFlag),
    cloud_model_id: optional(isNumber),
    tools: optional(listOf(isRecord)),
    max_tokens: optional(isNumber),
  });
  const model = findModel(call.state, fields, ['chat', 'vision']);
  const { messages, stream, max_tokens } = fields;
  const tools = (fields.tools ?? []).map((tool) => (isRecord(tool.function) ? String(tool.function.name) : ''));
  // A prepared reply goes before the built-in answers. It has left the queue from here on, even if
  // the balance turns out too small below.
  const whole = takeQueued(call, messages) ?? (await replyTo({ messages, tools }));
  const isTooLong = countTokens(whole.content) > (max_tokens ?? Infinity);
  // The cut counts characters, not tokens: with `max_tokens` 2, "hello world" is 3 tokens long and
  // becomes "he". Tool calls stay whole.
  const reply = isTooLong ? { ...whole, content: [...whole.content].slice(0, max_tokens).join('') } : whole;

  const usage = usageOf(messages, reply);
  // The reply must exist by now, as its length sets the price. Holding the cost before anything is
  // sent means that a short balance is refused with an error, not in the middle of a stream.
  const hold = holdCost(call.state, account, model, {
    inputTokens: usage.prompt_tokens,
    outputTokens: usage.completion_tokens,
  });
  releaseWhenClosed(call, account, hold);
  const charge = () => chargeHold(account, hold, `chat ${model.name}`);

  // A cut text reports `length` even when the reply has tool calls too.
  const finish_reason = isTooLong ? 'length' : reply.toolCalls.length ? 'tool_calls' : 'stop';
  const id = `chatcmpl-${newId()}`;
  const head = { id, created: Math.floor(Date.now() / 1000), model: model.model_id };

  if (!stream) {
    charge();
    const tool_calls = reply.toolCalls.length ? callsForClient(reply.toolCalls, id) : undefined;
    // A reply of tool calls alone has null as its content, and an undefined `tool_calls` drops out
    // of the JSON.
    const message = { role: 'assistant', content: reply.content || null, tool_calls };
    return { ...head, object: 'chat.completion', choices: [{ index: 0, message, finish_reason }], usage };
  }

  // Without its closing brace the head can be continued: `event` appends the choices, then `more`,
  // which must bring its own leading comma, then the brace.
  const start = JSON.stringify({ ...head, object: 'chat.completion.chunk' }).slice(0, -1); // the same in every event
  const event = (choices: object[], more = '') => `data: ${start},"choices":${JSON.stringify(choices)}${more}}\n\n`;
  // A generator runs only as far as it is read, so the charge happens when the event after the
  // `finish_reason` is asked for.
  function* events() {
    for (const delta of deltasOf(reply, id)) yield event([{ index: 0, delta, finish_reason: null }]);
    yield event([{ index: 0, delta: {}, finish_reason }]);
    charge(); // what was cut off before its end costs nothing
    yield event([], `,"usage":${JSON.stringify(usage)}`);
    yield 'data: [DONE]\n\n';
  }
  // `??` lets a queued gap of 0 stand instead of falling back to the common timing.
  return new EventStream(events(), reply.gapMs ?? call.state.timing.chunk_ms);
}

const isToolCall: Check<Record<string, unknown>> = (value): value is Record<string, unknown> =>
  isRecord(value) && isText(value.name) && (isText(value.arguments) || isRecord(value.arguments));

function queueReplies(call: Call): object {
  const given = call.body();
  if (!Array.isArray(given)) throw new Refusal(400, 'The request must be a list of replies');
  const replies = given.map((item, index): QueuedReply => {
    const where = `reply ${index + 1}`;
    const reply = readControl(
      item,
      {
        content: optional(isText),
        tool_calls: optional(listOf(isToolCall)),
        contains: optional(isText),
        gap_ms: optional(isNumber),
      },
      where,
    );
    if (!reply.content && !reply.tool_calls) throw new Refusal(400, `${where} has neither "content" nor "tool_calls"`);
    // Arguments given as text are kept as they are, so a test can also queue JSON that does not
    // parse. Records are written out as JSON.
    const toolCalls = (reply.tool_calls ?? []).map(({ name, arguments: given }) => ({
      name: name as string,
      arguments: isText(given) ? given : JSON.stringify(given),
    }));
    return { content: reply.content ?? '', toolCalls, contains: reply.contains, gapMs: reply.gap_ms };
  });
  // Added only after the whole list has been checked, so one bad item leaves the queue as it was.
  call.state.replies.push(...replies);
  return { ok: true };
}

export const chatRoutes: Routes = {
  'POST /api/gateway/chat/completions': complete,
  'POST /_control/replies': queueReplies,
};
