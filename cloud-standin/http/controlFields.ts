// Reads control requests. They are strict, because a typo must not make a test pass.
import { Refusal } from './errors';
import { type Fields, isRecord, type Shape } from './fields';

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

/** Records whose keys are free; they are replaced as a whole. */
const MAPS = /(^|\.)(menu|policies)$/;

/**
 * Changes a value as a control request says: objects merge, lists replace. `example` shows which fields there are; the
 * items of a list are completed from its first one.
 */
export function mergeControl<T>(base: T, given: unknown, where: string, example: unknown = base): T {
  if (Array.isArray(example)) {
    if (!Array.isArray(given)) throw new Refusal(400, `"${where}" must be a list`);
    const rows = example.filter(isRecord);
    if (!rows.length) return given as T;
    const row: unknown = Object.assign({}, ...rows.toReversed());
    return given.map((item, index) => mergeControl(row, item, `${where}[${index}]`)) as T;
  }
  if (isRecord(example) && given !== null) {
    if (!isRecord(given)) throw new Refusal(400, `"${where}" must be an object`);
    if (MAPS.test(where)) return given as T;
    const merged: Record<string, unknown> = { ...(isRecord(base) ? base : example) };
    for (const [name, value] of Object.entries(given)) {
      if (!Object.hasOwn(example, name)) {
        const known = Object.keys(example).join(', ');
        throw new Refusal(400, `Unknown field "${name}" in ${where}; known are ${known}`);
      }
      merged[name] = mergeControl(merged[name], value, `${where}.${name}`, example[name]);
    }
    return merged as T;
  }
  const isOfAnotherKind = example !== null && example !== undefined && typeof example !== typeof given;
  if (typeof given !== 'object' && isOfAnotherKind) {
    throw new Refusal(400, `"${where}" can't be ${JSON.stringify(given)}`);
  }
  return given as T;
}
