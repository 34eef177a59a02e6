/*
 * Checks where a container ends when a div inside it is closed and when it is left open.
 */
import { expect, test } from 'vitest';
import { extractMainContent } from './mainContent';

/**
 * Its 600 characters, 400 of them Chinese, score 1400, so no piece of the body competes.
 */
const text = '正文。'.repeat(200);

test.each([
  { why: 'at the tag that closes it', inner: `${text}<div>图</div>结尾` },
  { why: 'without one, at the first', inner: `${text}<div>图` },
])('a container ends $why', ({ inner }) => {
  expect(extractMainContent(`<body><div class="article-content">${inner}</div>别的</body>`)).toBe(inner);
});
