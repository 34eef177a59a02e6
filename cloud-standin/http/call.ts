// One request as the handlers see it.
import { withAddresses } from '../files/addresses';
import type { Cloud, State } from '../state';
import { parseJson } from './body';
import { Refusal } from './errors';
import { badField, type Fields, readFields, type Shape } from './fields';
import type { Reply } from './reply';

interface CallParts {
  path: string;
  query: URLSearchParams;
  headers: NodeJS.Dict<string | string[]>;
  bytes: Buffer;
  form?: FormData;
  cloud: Cloud;
  /** Aborted when the connection is done with this request, by its answer or by the caller's leaving. */
  closed: AbortSignal;
}

export class Call {
  readonly path: string;
  readonly query: URLSearchParams;
  readonly cloud: Cloud;
  readonly closed: AbortSignal;
  readonly #parts: CallParts;

  constructor(parts: CallParts) {
    this.#parts = parts;
    this.path = parts.path;
    this.query = parts.query;
    this.cloud = parts.cloud;
    this.closed = parts.closed;
  }

  get state(): State {
    return this.cloud.state;
  }

  header(name: string): string | undefined {
    const value = this.#parts.headers[name];
    return Array.isArray(value) ? value[0] : value;
  }

  /** The address that the request came to. */
  get origin(): string {
    return `http://${this.header('host')}`;
  }

  /** The value with absolute addresses of the files that it names. */
  withAddresses<T>(value: T): T {
    return withAddresses(value, this.origin);
  }

  body(): unknown {
    return this.#parts.bytes.length ? parseJson(this.#parts.bytes) : {};
  }

  fields<S extends Shape>(shape: S): Fields<S> {
    return readFields(this.body(), shape);
  }

  /** The parts of a multipart body, none of whose files may be larger than `maxFileMb`. */
  form(maxFileMb: number): FormData {
    const { form } = this.#parts;
    if (!form) throw new Refusal(400, '请求内容不是有效的表单');
    for (const value of form.values()) {
      if (typeof value !== 'string' && value.size > maxFileMb * 1024 * 1024) {
        throw new Refusal(413, `单个文件不能超过 ${maxFileMb} MB`);
      }
    }
    return form;
  }

  /** A whole number from 1 of the query. */
  count(name: string, standard: number): number {
    const value = Number(this.query.get(name) ?? standard);
    if (!Number.isInteger(value) || value < 1) throw badField(name, `${name} 的格式不正确`);
    return value;
  }
}

export type Handler = (call: Call, ...params: string[]) => Reply | Promise<Reply>;

/** By method and path, such as `GET /api/client/orders/{no}`; what stands for a name in braces follows the call. */
export type Routes = Record<string, Handler>;
