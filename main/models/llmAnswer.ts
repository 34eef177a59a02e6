// Reads what a chat model answers, whole or as a stream of events.
import type { ToolCall } from '#common/chat';
import { parseRecord } from '#main/core/json';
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
  choices?: (Part & { finish_reason?: string })[];
  usage?: TokenUsage;
  error?: unknown;
}

type WholeAnswer = AnswerBody<{ message?: { content?: string; tool_calls?: ToolCall[] } }>;
type StreamEvent = AnswerBody<{ delta?: { content?: string; tool_calls?: ToolCallFragment[] } }>;

/** Some services tell a failure under a successful status. */
function throwIfFailed({ error, choices }: AnswerBody<unknown>): void {
  if (!error || choices?.length) return;
  const message = (error as { message?: unknown }).message;
  if (typeof message === 'string' && message) throw new LLMAnswerError(message);
  throw new LLMAnswerError(typeof error === 'string' ? error : JSON.stringify(error));
}

export function readWholeAnswer(body: unknown): ChatCallResult {
  const answer = (body ?? {}) as WholeAnswer;
  throwIfFailed(answer);
  const choice = answer.choices?.[0];
  return {
    content: choice?.message?.content || '',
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
    const answer = this.hasEvents ? undefined : parseRecord(this.otherText);
    if (answer) {
      const whole = readWholeAnswer(answer);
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
    if (!line.startsWith('data: ')) {
      if (!this.hasEvents) this.otherText += line;
      return;
    }
    this.hasEvents = true;
    const data = line.slice('data: '.length);
    if (data === '[DONE]') this.isComplete = true;
    const event = parseRecord(data) as StreamEvent | undefined;
    if (!event) return;
    throwIfFailed(event);
    if (event.usage) this.usage = event.usage;
    const choice = event.choices?.[0];
    if (choice?.finish_reason) this.finishReason = choice.finish_reason;
    for (const fragment of choice?.delta?.tool_calls ?? []) this.mergeCall(fragment);
    const text = choice?.delta?.content;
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
