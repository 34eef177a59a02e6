// Paths of files. State and seeds hold paths; answers name absolute addresses of the host that was asked.
import { createHash } from 'node:crypto';

export const FILES = '/files/';

export function hashOf(text: string): string {
  return createHash('sha1').update(text).digest('hex').slice(0, 12);
}

/** The path of a picture drawn from a text. It holds all that the picture needs, so nothing is kept. */
export function drawnPath(text: string, width: number, height: number): string {
  return `${FILES}drawn/${hashOf(text)}-${width}x${height}.png`;
}

/** The same value with every path of a file turned into an address under `origin`. */
export function withAddresses<T>(value: T, origin: string): T {
  if (typeof value === 'string') return (value.startsWith(FILES) ? origin + value : value) as T;
  if (Array.isArray(value)) return value.map((part) => withAddresses(part, origin)) as T;
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, withAddresses(part, origin)])) as T;
}
