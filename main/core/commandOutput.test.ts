/*
 * Checks how `decodeOutput` chooses an encoding: on Windows UTF-8 for the whole, else line by line
 * with GBK to fall back on; elsewhere UTF-8 alone.
 */
import { expect, test } from 'vitest';
import { decodeOutput } from './commandOutput';

/**
 * c4bf and c2bc are also valid UTF-8, but of two bytes each, so `readLine` still decides for GBK.
 */
const gbk = { 中文: Buffer.from('d6d0cec40d0a', 'hex'), 目录: Buffer.from('c4bfc2bc0d0a', 'hex') };

test.each([
  { why: 'UTF-8', parts: [Buffer.from('café\n中文')], text: 'café\n中文' },
  { why: 'UTF-8 that a limit has cut', parts: [Buffer.from('café\n中文').subarray(0, -1)], text: 'café\n中' },
  { why: 'GBK, of which one line could be UTF-8', parts: [gbk.中文, gbk.目录], text: '中文\r\n目录\r\n' },
  { why: 'two programs that differ', parts: [gbk.中文, Buffer.from('完成\n')], text: '中文\r\n完成\n' },
])('on Windows the output of $why is read', ({ parts, text }) => {
  expect(decodeOutput(Buffer.concat(parts), 'win32')).toBe(text);
});

test('elsewhere stray bytes are not taken for Chinese', () => {
  expect(decodeOutput(gbk.中文, 'darwin')).toMatch(/^\ufffd+\r\n$/);
});
