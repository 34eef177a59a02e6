/*
 * Feeds raw error texts to translateError and compares the sentence that the user would read. The
 * table mostly pins precedence: which fragment wins when a text holds several, when the JSON body
 * behind a status is unwrapped, and when a text comes back unchanged. The cases run against the
 * real ERROR_MAP, so moving a row there can change a result here.
 */
import { expect, test } from 'vitest';
import { translateError } from './errorMessages';

// The failed picture download also contains 请求超时, but PAID_PICTURES is spread into ERROR_MAP first
// and wins. The escaped body shows 请求超时 only after JSON.parse, so the first lookup misses and the
// second, on the unwrapped sentence, finds it. The vector refusal stays whole because 向量化 has its
// bare type dropped before the lookup, and unwrap reads only LLM and Image errors. The four bodies
// at the end give unwrap no string, so the text itself is shown.
test.each([
  { why: 'nothing to say', text: '', shown: '操作失败' },
  { why: 'a fragment behind other words', text: 'Error: Cloud login required', shown: '请先登录云端账号' },
  {
    why: 'the earlier of two rows',
    text: 'invalid_request_error (context_length_exceeded)',
    shown: '内容长度超出模型上限，请缩短提示词或参考图数量',
  },
  {
    why: 'that a picture is there, before what kept it from coming',
    text: '图片下载失败：请求超时 (60000ms)',
    shown: '图片下载失败，URL 已保留可手动复制访问',
  },
  {
    why: 'that a picture may still be charged, before what the last question about it ran into',
    text: 'Image API error 任务超时（>900s 未完成，task_id=t1, last_status=running, last_error=fetch failed [UND_ERR_SOCKET]）',
    shown: '生图超时，图片可能仍会计费，请先查看服务商记录',
  },
  { why: 'a wrapped gateway status', text: 'LLM API error 502: {"error":"x"}', shown: '服务器错误，请稍后重试' },
  { why: "the service's own sentence", text: 'x LLM API error 400: {"error":"No such tool"}', shown: 'No such tool' },
  {
    why: 'a fragment hidden by JSON escapes',
    text: 'Image API error 400: {"error":"\\u8bf7\\u6c42\\u8d85\\u65f6"}',
    shown: '请求超时，请检查网络后重试',
  },
  {
    why: 'what a chat service says, and not the type of its refusal',
    text: 'LLM API error 400: {"error":{"message":"Please use /v1/responses instead.","type":"invalid_request_error"}}',
    shown: 'Please use /v1/responses instead.',
  },
  {
    why: 'a code that says more than its sentence',
    text: 'LLM API error 400: {"error":{"message":"Too many tokens","type":"invalid_request_error","code":"context_length_exceeded"}}',
    shown: '内容长度超出模型上限，请缩短提示词或参考图数量',
  },
  {
    why: 'a local service with a small context',
    text: 'LLM API error 400: {"error":{"message":"request (9865 tokens) exceeds …","type":"exceed_context_size_error"}}',
    shown: '内容长度超出模型上限，请缩短提示词或参考图数量',
  },
  { why: 'the sentence in a list', text: 'LLM API error 400: [{"error":{"message":"Bad call"}}]', shown: 'Bad call' },
  { why: 'a cloud that is away', text: 'AUTH_REFRESH_HTTP_502', shown: '服务暂时不可用，请稍后重试' },
  { why: 'an answer that took too long', text: 'Timed out after 120000 ms', shown: '请求超时，请检查网络后重试' },
  { why: 'a list that took too long', text: 'Request timeout after 12000ms', shown: '请求超时，请检查网络后重试' },
  {
    why: 'the refusal of a vector service as it came',
    text: '向量化失败: Embedding API 请求失败 (400): {"type":"invalid_request_error"}',
    shown: '向量化失败: Embedding API 请求失败 (400): {"type":"invalid_request_error"}',
  },
  { why: 'an answer that broke off', text: '网络请求失败：terminated', shown: '连接中断，请重试' },
  { why: 'an account that has ended', text: 'Your account was terminated', shown: 'Your account was terminated' },
  { why: 'a message without an error', text: 'LLM API error 400: {"message":"Bad tool"}', shown: 'Bad tool' },
  { why: 'an unknown text', text: 'disk quota', shown: 'disk quota' },
  ...['{"error":{"code":"x"}}', 'null', '[1', '{"error":5}'].map((body) => ({
    why: `a body without a sentence: ${JSON.stringify(body)}`,
    text: `LLM API error 400: ${body}`,
    shown: `LLM API error 400: ${body}`,
  })),
])('shows $why', ({ text, shown }) => {
  expect(translateError(text)).toBe(shown);
});

test('a refused key reads as the service words it', () => {
  // The indent spreads the body over several lines. unwrap gets all of it only because its pattern
  // lets the dot match line breaks; otherwise it would try to parse a lone brace.
  const body = JSON.stringify({ error: { message: 'Authentication Fails', code: 'invalid_request_error' } }, null, 2);
  expect(translateError(`LLM API error 401: ${body}`)).toBe('Authentication Fails');
});
