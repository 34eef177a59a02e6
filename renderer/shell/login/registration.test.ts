/*
 * Checks the first message that checkRegistration gives for a form, and how explainRefusal words
 * an error. Each case changes at most one field of a valid form, so a message can be traced to
 * that field.
 */
import { expect, test } from 'vitest';
import { checkRegistration, explainRefusal } from './registration';

/**
 * Blanks count in a password, which is not trimmed, so this one has six characters. The nickname
 * is trimmed to nothing and skips its checks.
 */
const good = { username: 'abc_12', password: '  1234', confirmPassword: '  1234', nickname: ' ', phone: '' };

// " abcde " has seven characters but five once trimmed. "12345" also differs from its
// confirmation, yet the length is checked first.
test.each([
  { why: 'a good form', change: {}, message: '' },
  { why: 'six Chinese characters', change: { username: '林小满的茶器' }, message: '' },
  { why: 'a short name between blanks', change: { username: ' abcde ' }, message: '用户名长度需 6-16 个字符' },
  { why: 'a long name', change: { username: 'a'.repeat(17) }, message: '用户名长度需 6-16 个字符' },
  { why: 'a hyphen', change: { username: 'abc-123' }, message: '用户名只能包含中文 / 英文 / 数字 / 下划线' },
  { why: 'a short nickname', change: { nickname: 'a' }, message: '昵称长度需 2-30 个字符' },
  { why: 'a blank in the nickname', change: { nickname: 'a b' }, message: '昵称只能包含中文 / 英文 / 数字 / 下划线' },
  { why: 'a long phone number', change: { phone: '1'.repeat(21) }, message: '手机号最多 20 位' },
  { why: 'a short password', change: { password: '12345' }, message: '密码至少 6 位' },
  { why: 'another password', change: { confirmPassword: '1234' }, message: '两次密码不一致' },
])('a registration with $why: "$message"', ({ change, message }) => {
  expect(checkRegistration({ ...good, ...change })).toBe(message);
});

test('refusals read in plain words', () => {
  expect(explainRefusal(new Error('422: Invalid credentials.'))).toBe('用户名或密码错误');
  expect(explainRefusal(new Error('服务器错误 (502)'))).toBe('服务器错误 (502)');
  expect(explainRefusal(new Error(''))).toBe('操作失败');
});
