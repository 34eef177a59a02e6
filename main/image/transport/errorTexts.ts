// What a service says about a failure, made fit to be stored and shown.
import { isRecord, parseRecord } from '#common/loose';
import type { Response } from '#main/core/http';
import { maskSecrets } from './masking';

const LONGEST_ERROR = 500;

export function truncateError(text: string): string {
  if (text.length <= LONGEST_ERROR) return text;
  return `${text.slice(0, LONGEST_ERROR)}... (truncated, total ${text.length} chars)`;
}

/** Masked before it is cut, since half a key would no longer be found. */
export function quoteService(said: unknown, secrets: string[]): string {
  return truncateError(maskSecrets(typeof said === 'string' ? said : JSON.stringify(said), secrets));
}

export async function readResponseError(response: Response, secrets: string[]): Promise<string> {
  return describeRefusal(response.status, await response.text().catch(() => ''), secrets);
}

export function describeRefusal(status: number, body: string, secrets: string[]): string {
  if (!body) return `HTTP ${status}`;
  const inner = innerMessage(parseRecord(body));
  if (!inner) return quoteService(body, secrets);
  const saysTooLittle = inner.length <= 50 && body.length > inner.length + 30;
  return quoteService(saysTooLittle ? `${inner} | raw: ${body}` : inner, secrets);
}

/** The sentence in which an answer tells its failure; empty without one. */
export function innerMessage({ error, message }: Record<string, unknown> = {}): string {
  const candidates = [isRecord(error) ? error.message : error, message];
  return candidates.find((each): each is string => typeof each === 'string' && each !== '') ?? '';
}
