// Reads what a chat model answers, whole or as a stream of events.

import type { ToolCall } from '#common/chat';
import { isRecord, parseRecord } from '#common/loose';
import { LLMAnswerError } from './llmErrors';

interface TokenUsage {
  prompt_tokens?: number;
  completion_tokens?: number;
  total_tokens?: number;
}

export interface ChatCallResult {
  content: string;
  /** Absent when the model asks for no tool. */
  tool_calls?: ToolCall[];
  finish_reason: string;
  usage?: TokenUsage;
}

interface ToolCallFragment {
  index?: number;
  id?: string;
  function?: { name?: string; arguments?: string };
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
type WholeAnswer = AnswerBody<{ message?: { content?: Content; tool_calls?: ToolCall[] } }>;
type StreamEvent = AnswerBody<{ delta?: { content?: Content; tool_calls?: ToolCallFragment[] } }>;

const SHOWN_LENGTH = 200;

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
export function readWholeAnswer(text: string): ChatCallResult {
  const answer: WholeAnswer = parseRecord(text) ?? {};
  throwIfFailed(answer);
  if (!answer.choices) {
    const said = String(answer.msg || answer.message || text).replace(/<[^<>]*>/g, ' ');
    throw new LLMAnswerError(`模型服务没有返回回答：${shorten(said.replace(/\s+/g, ' ').trim()) || '内容为空'}`);
  }
  const [choice] = answer.choices;
  return {
    content: textOf(choice?.message?.content),
    tool_calls: choice?.message?.tool_calls?.length ? choice.message.tool_calls : undefined,
    finish_reason: choice?.finish_reason || 'stop',
    usage: answer.usage ?? undefined,
  };
}

/** Puts a streamed answer together, however its bytes were cut into chunks. */
export class StreamedAnswer {
  private readonly decoder = new TextDecoder();
  private unfinishedLine = '';
  private content = '';
  private readonly calls: { index: number; call: ToolCall }[] = [];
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
    return this.content !== '' || this.calls.length > 0 || isToldWhole;
  }

  add(chunk: Uint8Array): void {
    const lines = (this.unfinishedLine + this.decoder.decode(chunk, { stream: true })).split('\n');
    this.unfinishedLine = lines.pop() ?? '';
    for (const line of lines) this.readLine(line);
  }

  finish(): ChatCallResult {
    this.readLine(this.unfinishedLine + this.decoder.decode());
    if (!this.hasEvents) {
      const whole = readWholeAnswer(this.otherText);
      if (whole.content) this.onContent(whole.content);
      return whole;
    }
    const calls = this.calls.toSorted((a, b) => a.index - b.index).map(({ call }) => call);
    return {
      content: this.content,
      tool_calls: calls.length ? calls : undefined,
      finish_reason: this.finishReason,
      usage: this.usage,
    };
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
    if (event.usage) this.usage = event.usage;
    const choice = event.choices?.[0];
    if (choice?.finish_reason) this.finishReason = choice.finish_reason;
    for (const fragment of choice?.delta?.tool_calls ?? []) this.mergeCall(fragment);
    const text = textOf(choice?.delta?.content);
    if (!text) return;
    this.content += text;
    this.onContent(text);
  }

  private mergeCall({ index = 0, id, function: part }: ToolCallFragment): void {
    const begun = this.calls.findLast((each) => each.index === index)?.call;
    // Some services number no calls, or all alike: then each one begins with an id and a name of its own.
    const isAnother = Boolean(begun?.id && id && id !== begun.id && part?.name);
    const call: ToolCall =
      begun && !isAnother ? begun : { id: '', type: 'function', function: { name: '', arguments: '' } };
    if (call !== begun) this.calls.push({ index, call });
    if (id) call.id = id;
    call.function.name += part?.name ?? '';
    call.function.arguments += part?.arguments ?? '';
  }
}
