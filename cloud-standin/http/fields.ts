// Reads the fields of a request body with their types.
import { Refusal } from './errors';

/** A file as a form holds it. */
export type UploadedFile = Exclude<ReturnType<FormData['get']>, string | null>;

export type Check<T> = (value: unknown) => value is T;
export type Shape = Record<string, Check<unknown>>;
export type Fields<S extends Shape> = { [Name in keyof S]: S[Name] extends Check<infer T> ? T : never };

export const isText: Check<string> = (value) => typeof value === 'string';
export const isNumber: Check<number> = (value): value is number => typeof value === 'number' && Number.isFinite(value);
export const isFile: Check<UploadedFile> = (value): value is UploadedFile => value instanceof File;
export const isFlag: Check<boolean> = (value) => typeof value === 'boolean';
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export function optional<T>(check: Check<T>): Check<T | undefined> {
  return (value): value is T | undefined => value === undefined || check(value);
}

export function listOf<T>(check: Check<T>): Check<T[]> {
  return (value): value is T[] => Array.isArray(value) && value.every(check);
}

export function oneOf<const T extends string>(...words: T[]): Check<T> {
  return (value): value is T => words.includes(value as T);
}

/** A 422 that names the field, as the pages show it. */
export function badField(name: string, text: string): Refusal {
  return new Refusal(422, text, { details: { [name]: [text] } });
}

/** Takes the named fields out of a body. Null counts as absent; fields without a name here are ignored. */
export function readFields<S extends Shape>(body: unknown, shape: S): Fields<S> {
  if (!isRecord(body)) throw new Refusal(400, '请求格式不正确');
  const read: Record<string, unknown> = {};
  for (const [name, check] of Object.entries(shape)) {
    const value = (Object.hasOwn(body, name) ? body[name] : undefined) ?? undefined;
    if (!check(value)) throw badField(name, value === undefined ? `缺少 ${name}` : `${name} 的格式不正确`);
    read[name] = value;
  }
  return read as Fields<S>;
}
