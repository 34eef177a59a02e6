// The answers that are not plain JSON.

/** A file, served whole or in the ranges that players ask for. */
export class FileReply {
  constructor(
    readonly bytes: Buffer,
    readonly type: string,
  ) {}
}

/** Text that is no JSON, such as a page. */
export class TextReply {
  constructor(
    readonly text: string,
    readonly type = 'text/html; charset=utf-8',
  ) {}
}

/** Server-sent events. They are made while they are sent, so nothing after a caller's leaving ever happens. */
export class EventStream {
  constructor(
    readonly events: Iterable<string>,
    readonly gapMs: number,
  ) {}
}

export type Reply = object | FileReply | TextReply | EventStream;
