// What callers read when a request is refused.

/** A refusal whose text the caller gets as it stands. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    /** Further members of the answer, for instance the `details` of a 422. */
    readonly extra: object = {},
  ) {
    super(message);
  }
}

const TEXTS: Record<number, string> = {
  400: '请求格式不正确',
  401: 'Token expired',
  402: '余额不足',
  403: '没有权限执行此操作',
  404: '请求的内容不存在',
  409: '当前状态不允许此操作',
  413: '上传的内容过大',
  422: '提交的内容有误',
  429: '请求过于频繁，请稍后再试',
  500: '服务器内部错误',
  502: '上游服务出错，请稍后再试',
  503: '服务暂时不可用，请稍后再试',
  504: '服务响应超时，请稍后再试',
};

const MODEL_PATH = /^\/api\/gateway\/(chat|embeddings|images)\b/;
const MODEL_TEXTS: Record<number, string> = {
  400: 'context_length_exceeded',
  402: 'Insufficient token balance',
  403: 'You do not have access to this model',
  404: 'Model not found',
  429: 'Too Many Requests',
  502: 'Upstream request failed',
  503: 'Upstream service temporarily unavailable',
};

const TEXTS_BY_PATH: Record<string, Record<number, string>> = {
  '/api/auth/login': { 401: 'Invalid credentials', 403: 'Account disabled' },
  '/api/auth/refresh': { 403: 'Account disabled' },
  '/api/auth/register': { 422: 'The username has already been taken' },
  '/api/gateway/images/generations': { 400: 'invalid size', 402: 'Insufficient credit balance' },
  '/api/gateway/images/edits': { 400: 'invalid size', 402: 'Insufficient credit balance' },
};

/** The text that belongs to a status on a path. */
export function errorText(status: number, path: string): string {
  return (
    TEXTS_BY_PATH[path]?.[status] ??
    (MODEL_PATH.test(path) ? MODEL_TEXTS[status] : undefined) ??
    TEXTS[status] ??
    `请求失败 (${status})`
  );
}

const WITH_MESSAGE = /^\/api\/client\/(inspirations|creative-templates)\b/;
const ERROR_ALONE = /^\/api\/gateway\//;

export function errorBody(path: string, text: string, extra: object = {}): object {
  if (ERROR_ALONE.test(path)) return { error: text };
  return WITH_MESSAGE.test(path) ? { error: text, message: text, ...extra } : { error: text, ...extra };
}
