/*
 * Checks where `chunkText` cuts, what it repeats from one chunk to the next and what it drops.
 * Each case gives a text and the contents expected of its chunks; their numbers and token
 * estimates are worked out at the end.
 */
import { expect, test } from 'vitest';
import { chunkText } from './chunking';

/**
 * With a limit of 768, the first two do not fit together (500 + 2 + 500), but the second and third
 * do, even behind an overlap: 150 + 1 + 500 + 2 + 100 = 753.
 */
const [a, b, c] = ['甲'.repeat(500), '乙'.repeat(500), '丙'.repeat(100)];

test.each([
  { why: 'blanks give nothing', text: ' \n\n ', chunks: [] },
  { why: 'a short text stays as it is', text: ' 一\n\n二。 ', chunks: ['一\n\n二。'] },
  { why: 'a run without a separator is not cut', text: 'x'.repeat(2000), chunks: ['x'.repeat(2000)] },
  {
    why: 'unless it is far too long',
    text: 'x'.repeat(5700),
    chunks: ['x'.repeat(2849), `${'x'.repeat(150)} ${'x'.repeat(2849)}`, `${'x'.repeat(150)} xx`],
  },
  {
    why: 'embedded pictures are left out',
    text: `图 ![a](data:image/png;base64,${'iVBO/+'.repeat(9999)}==) {"b":"data:image\\/png;base64,${'a\\/'.repeat(9999)}\\n完"}`,
    chunks: ['图 ![a]() {"b":"\\n完"}'],
  },
  { why: 'paragraphs overlap', text: `${a}\n\n${b}\n\n${c}`, chunks: [a, `${a.slice(-150)} ${b}\n\n${c}`] },
  {
    why: 'a long paragraph is cut at sentences',
    text: `${c}\n${a}。${b}`,
    chunks: [`${c} ${a}`, `${a.slice(-150)} ${b}`],
  },
  {
    why: 'half a character is replaced',
    text: `${'😀'.repeat(250)}x\n${b}`,
    chunks: [`${'😀'.repeat(250)}x`, `\uFFFD${'😀'.repeat(74)}x ${b}`],
  },
])('$why', ({ text, chunks }) => {
  // Chunks are numbered from 0, and the estimate is rounded up: 500 characters give 334 tokens.
  expect(chunkText(text)).toEqual(
    chunks.map((content, index) => ({ index, content, tokenCount: Math.ceil(content.length / 1.5) })),
  );
});
