import { codeOf } from '#main/core/http';
import { isTimeLimit } from '#main/core/timeLimit';

/** The service has answered, with a failure. It is no broken connection, whatever the text says. */
export class LLMAnswerError extends Error {
  override name = 'LLMAnswerError';
  /** False when it broke off in the middle: asked again, its beginning would be paid and shown twice. */
  isRefusal = true;
}

export class LLMHttpError extends LLMAnswerError {
  override name = 'LLMHttpError';
  constructor(
    readonly status: number,
    body: string,
    /** How long the service asks to wait; nothing where it doesn't say. */
    readonly pauseMs?: number,
  ) {
    super(`LLM API error ${status}: ${body}`);
  }
}

export function isUnauthorized(error: unknown): boolean {
  return error instanceof LLMHttpError && error.status === 401;
}

const SPEAKS_OF_CONTEXT =
  /context.(length|size|window|limit)|(prompt|input).{0,20}(too long|length|token count)|max_seq_len|model token limit|max message tokens|超长/i;

/** The request was longer than the service's context. */
export function isAboutContext(error: unknown): error is LLMAnswerError {
  return error instanceof LLMAnswerError && error.isRefusal && SPEAKS_OF_CONTEXT.test(error.message);
}

/** The service does not take something that the request says, and won't take it next time either. */
export function isRefusedText(error: unknown): boolean {
  return error instanceof LLMHttpError && error.status === 400 && !isAboutContext(error);
}

/** The service has said nothing for too long. */
export class SilentStreamError extends Error {
  override name = 'SilentStreamError';
  constructor(
    limitMs: number,
    /** Else it may still be reading the question: who asks again makes it begin anew. */
    readonly hasBegun: boolean,
  ) {
    super(`与模型服务连接静默超过 ${Math.round(limitMs / 1000)} 秒，已断开`);
  }
}

const BROKEN_CODES = ['UND_ERR_SOCKET', 'UND_ERR_BODY_TIMEOUT', 'ECONNRESET', 'EPIPE'];
const RETRYABLE_CODES = [
  ...BROKEN_CODES,
  'ECONNREFUSED',
  'ETIMEDOUT',
  'ENETUNREACH',
  'EAI_AGAIN',
  'UND_ERR_CONNECT_TIMEOUT',
];
const RETRYABLE_MESSAGE = /fetch failed|etimedout|econnreset|socket hang up/i;

/** The head of the answer did not come in time, by our own limit or by the client's. */
export function isLateHead(error: unknown): boolean {
  return isTimeLimit(error) || (error instanceof Error && codeOf(error.cause) === 'UND_ERR_HEADERS_TIMEOUT');
}

/** A failure to get any answer, after which asking again makes sense. */
export function isTransient(error: unknown): boolean {
  if (!(error instanceof Error) || error instanceof LLMAnswerError) return false;
  return RETRYABLE_CODES.includes(codeOf(error.cause)) || RETRYABLE_MESSAGE.test(error.message);
}

/** An answer that broke off on its way. */
export function isBrokenConnection(error: unknown): boolean {
  if (!(error instanceof Error) || error instanceof LLMAnswerError) return false;
  const code = codeOf(error.cause) || codeOf(error);
  return BROKEN_CODES.includes(code) || error.message === 'terminated' || error.message.includes('other side closed');
}
