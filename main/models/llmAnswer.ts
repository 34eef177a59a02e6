// Reads what a chat model answers, whole or as a stream of events.

import type { CallThoughts, ToolCall } from '#common/chat';
import { isRecord, parseRecord } from '#common/loose';
import { LLMAnswerError } from './llmErrors';

interface TokenUsage {
  prompt_tokens?: number;
  completion_tokens?: number;
  total_tokens?: number;
}

export interface ModelAnswer {
  content: string;
  /** Absent when the model asks for no tool. */
  tool_calls?: ToolCall[];
  /** What came with the calls and has to go back with them. */
  thoughts?: Omit<CallThoughts, 'provider_id' | 'model_id'>;
  finish_reason: string;
  usage?: TokenUsage;
}

interface ToolCallFragment {
  index?: number;
  id?: string;
  function?: { name?: string; arguments?: string };
  extra_content?: unknown;
}

/** A piece of an answer, or all of it. */
interface Delta {
  content?: Content;
  reasoning_content?: string | null;
  reasoning_details?: Record<string, unknown>[] | null;
  tool_calls?: ToolCallFragment[] | null;
}

interface AnswerBody<Part> {
  choices?: (Part & { finish_reason?: string; error?: unknown })[];
  usage?: TokenUsage;
  error?: unknown;
  code?: unknown;
  msg?: unknown;
  message?: unknown;
}

type Content = string | { type?: string; text?: string }[] | null;
type WholeAnswer = AnswerBody<{ message?: Delta }>;
type StreamEvent = AnswerBody<{ delta?: Delta }>;

const SHOWN_LENGTH = 200;
/** What a thought says comes piece by piece; its other fields come whole. */
const GROWING = ['text', 'summary', 'data'];

function textOf(content?: Content): string {
  if (!Array.isArray(content)) return content || '';
  return content.map((part) => (part?.type === 'text' && part.text) || '').join('');
}

/** Some services tell a failure under a successful status, some even beside a part of the answer. */
function throwIfFailed({ choices, code, msg, message, error = choices?.[0]?.error }: AnswerBody<unknown>): void {
  const failure = error || (!choices?.length && code && (msg || message));
  if (!failure || (isRecord(failure) && !Object.values(failure).some(Boolean))) return;
  const said = isRecord(failure) ? failure.message : failure;
  throw new LLMAnswerError(typeof said === 'string' && said ? said : JSON.stringify(failure));
}

/** Not in the middle of a word: half a key could no longer be told from other text. */
function shorten(text: string): string {
  return text.length > SHOWN_LENGTH ? `${text.slice(0, SHOWN_LENGTH).replace(/[\w.~+/=-]+$/, '')}…` : text;
}

/** Fails for what is no answer of a model, such as the page of a proxy. */
function parseWholeAnswer(text: string): WholeAnswer {
  const answer: WholeAnswer = parseRecord(text) ?? {};
  throwIfFailed(answer);
  if (answer.choices) return answer;
  const said = String(answer.msg || answer.message || text).replace(/<[^<>]*>/g, ' ');
  throw new LLMAnswerError(`模型服务没有返回回答：${shorten(said.replace(/\s+/g, ' ').trim()) || '内容为空'}`);
}

/** Puts a streamed answer together, however its bytes were cut into chunks. */
export class StreamedAnswer {
  private readonly decoder = new TextDecoder();
  private unfinishedLine = '';
  private content = '';
  private readonly calls: { index: number; call: ToolCall; extra?: unknown }[] = [];
  private reasoning = '';
  private readonly details: Record<string, unknown>[] = [];
  private finishReason = 'stop';
  private usage?: TokenUsage;
  private hasEvents = false;
  /** What came while there was no event: a service may answer whole, or tell a failure, in place of the stream. */
  private otherText = '';
  /** The service has said that this is all. Reading goes on: usage may follow. */
  isComplete = false;

  constructor(private readonly onContent: (text: string) => void) {}

  /** Whether anything of the answer itself has arrived. */
  get hasOutput(): boolean {
    const isToldWhole = (this.otherText + this.unfinishedLine).startsWith('{');
    return this.hasBegun || isToldWhole;
  }

  /** Whether the service has streamed anything that would come again. */
  get hasBegun(): boolean {
    return this.content !== '' || this.calls.length > 0;
  }

  add(chunk: Uint8Array): void {
    const lines = (this.unfinishedLine + this.decoder.decode(chunk, { stream: true })).split('\n');
    this.unfinishedLine = lines.pop() ?? '';
    for (const line of lines) this.readLine(line);
  }

  finish(): ModelAnswer {
    this.readLine(this.unfinishedLine + this.decoder.decode());
    if (!this.hasEvents) {
      const { choices, usage } = parseWholeAnswer(this.otherText);
      const { message, finish_reason } = choices?.[0] ?? {};
      const tool_calls = message?.tool_calls?.map((call, index) => ({ ...call, index }));
      this.merge({ usage, choices: [{ finish_reason, delta: { ...message, tool_calls } }] });
    }
    const calls = this.calls.toSorted((a, b) => a.index - b.index);
    return {
      content: this.content,
      tool_calls: calls.length ? calls.map(({ call }) => call) : undefined,
      thoughts: calls.length ? this.thoughtsOf(calls.map(({ extra }) => extra ?? null)) : undefined,
      finish_reason: this.finishReason,
      usage: this.usage,
    };
  }

  private thoughtsOf(extras: unknown[]): ModelAnswer['thoughts'] {
    const thoughts = {
      reasoning_content: this.reasoning || undefined,
      reasoning_details: this.details.length ? this.details : undefined,
      extra_content: extras.some(Boolean) ? extras : undefined,
    };
    return Object.values(thoughts).some(Boolean) ? thoughts : undefined;
  }

  private readLine(rawLine: string): void {
    const line = rawLine.trim();
    if (!line.startsWith('data:')) {
      if (!this.hasEvents) this.otherText += line;
      return;
    }
    this.hasEvents = true;
    const data = line.slice('data:'.length).trimStart();
    if (data === '[DONE]') this.isComplete = true;
    const event = parseRecord(data) as StreamEvent | undefined;
    if (!event) return;
    throwIfFailed(event);
    this.merge(event);
  }

  private merge({ usage, choices }: StreamEvent): void {
    if (usage) this.usage = usage;
    const { delta, finish_reason } = choices?.[0] ?? {};
    if (finish_reason) this.finishReason = finish_reason;
    this.reasoning += delta?.reasoning_content ?? '';
    for (const piece of delta?.reasoning_details ?? []) joinDetail(this.details, piece);
    for (const fragment of delta?.tool_calls ?? []) this.mergeCall(fragment);
    const text = textOf(delta?.content);
    if (!text) return;
    this.content += text;
    this.onContent(text);
  }

  private mergeCall({ index = 0, id, function: part, extra_content }: ToolCallFragment): void {
    let entry = this.calls.findLast((each) => each.index === index);
    // Some services number no calls, or all alike: then each one begins with an id and a name of its own.
    if (!entry || (entry.call.id && id && id !== entry.call.id && part?.name)) {
      entry = { index, call: { id: '', type: 'function', function: { name: '', arguments: '' } } };
      this.calls.push(entry);
    }
    const { call } = entry;
    entry.extra = extra_content ?? entry.extra;
    if (id) call.id = id;
    call.function.name += part?.name ?? '';
    call.function.arguments += part?.arguments ?? '';
  }
}

/** Pieces with one index are one thought, unless they are of two kinds. */
function joinDetail(details: Record<string, unknown>[], piece: Record<string, unknown>): void {
  const begun = details.find(
    ({ index, type }) => index !== undefined && index === piece.index && type === (piece.type ?? type),
  );
  if (!begun) {
    details.push({ ...piece });
    return;
  }
  for (const [name, value] of Object.entries(piece)) {
    const isContinued = GROWING.includes(name) && typeof begun[name] === 'string';
    if (value != null) begun[name] = isContinued ? `${begun[name]}${value}` : value;
  }
}
