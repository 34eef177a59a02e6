// Reads control requests. They are strict, because a typo must not make a test pass.
import { Refusal } from './errors.js';
import { type Fields, isRecord, type Shape } from './fields.js';

/** Takes the fields of a control request. One that it doesn't know is refused. */
export function readControl<S extends Shape>(body: unknown, shape: S, where = 'the request'): Fields<S> {
  if (!isRecord(body)) throw new Refusal(400, `${where} must be an object`);
  const known = Object.keys(shape);
  const unknown = Object.keys(body).find((name) => !known.includes(name));
  if (unknown) throw new Refusal(400, `Unknown field "${unknown}" in ${where}; known are ${known.join(', ')}`);
  for (const [name, check] of Object.entries(shape)) {
    if (check(body[name])) continue;
    const problem = body[name] === undefined ? 'is missing' : `can't be ${JSON.stringify(body[name])}`;
    throw new Refusal(400, `"${name}" in ${where} ${problem}`);
  }
  return body as Fields<S>;
}

/**
 * Changes a record as a control request says: objects merge, lists replace. The items of a list are completed from the
 * first of `examples`, and a field that no example has is refused.
 */
export function mergeControl<T>(base: T, given: unknown, where: string, examples: readonly unknown[] = []): T {
  if (Array.isArray(base)) {
    if (!Array.isArray(given)) throw new Refusal(400, `"${where}" must be a list`);
    const known = examples.filter(isRecord);
    if (!known.length) return given as T;
    const example = Object.assign({}, ...known.toReversed()) as Record<string, unknown>;
    return given.map((item, index) => mergeControl(example, item, `${where}[${index}]`)) as T;
  }
  if (isRecord(base) && given !== null) {
    if (!isRecord(given)) throw new Refusal(400, `"${where}" must be an object`);
    const known = Object.keys(base);
    const merged: Record<string, unknown> = { ...base };
    for (const [name, value] of Object.entries(given)) {
      // A record without fields is a map with free keys.
      if (known.length && !known.includes(name)) {
        throw new Refusal(400, `Unknown field "${name}" in ${where}; known are ${known.join(', ')}`);
      }
      merged[name] = mergeControl(base[name], value, `${where}.${name}`, base[name] as unknown[]);
    }
    return merged as T;
  }
  if (typeof given !== 'object' && base !== null && base !== undefined && typeof base !== typeof given) {
    throw new Refusal(400, `"${where}" can't be ${JSON.stringify(given)}`);
  }
  return given as T;
}
