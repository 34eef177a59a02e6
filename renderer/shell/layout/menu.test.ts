/*
 * Checks which labels buildMenu leaves for given rights and overrides, and how pathMatches ties
 * pages to entries. Menus are flattened to labels, a group followed by its children, so that cases
 * compare plain lists. Most override cases name only what must go, which also proves that the
 * other labels and their order stay.
 */
import { expect, test } from 'vitest';
import type { CloudPermissions } from '#common/cloud/account';
import type { MenuOverrides } from '#common/cloud/site';
import { buildMenu, pathMatches } from './menu';

const defaults = { allow_image_matting: true } as CloudPermissions;
const withPages = (item: ReturnType<typeof buildMenu>[number]) => [
  item.label,
  ...('children' in item ? item.children.map((child) => child.label) : []),
];
/**
 * Overrides come in as unknown so that a case can pass malformed values, such as the text "false".
 */
const labels = (overrides: unknown = {}, permissions = defaults) =>
  buildMenu(permissions, overrides as MenuOverrides).flatMap(withPages);
const all = labels();
const group = (label: string) =>
  buildMenu(defaults, {})
    .filter((item) => item.label === label)
    .flatMap(withPages);

test('the menu follows the rights of the account', () => {
  expect(all).toContain('AI 抠图');
  expect(all).not.toContain('模型服务');
  // Any one of the three rights on this entry is enough.
  expect(labels({}, { allow_custom_video_provider: true } as CloudPermissions)).toContain('模型服务');
});

// The matting entry depends on a right, so showLeaf returns before its override is read. With both
// pages of 我的创作 hidden the group has no children left and is dropped too.
test.each<{ why: string; overrides: object; gone: string[] }>([
  { why: 'hides a page', overrides: { '/chat': { visible: false } }, gone: ['对话'] },
  { why: 'hides only by the value false', overrides: { '/chat': { visible: 'false', title: '' } }, gone: [] },
  { why: 'leaves entries with a right alone', overrides: { '/ai-matting': { visible: false, title: 'x' } }, gone: [] },
  {
    why: 'hides a group with all its pages',
    overrides: { 'group:extensions': { visible: false } },
    gone: group('扩展能力'),
  },
  {
    why: 'hides a group that it leaves empty',
    overrides: { '/my-creations': { visible: false }, '/video-creations': { visible: false } },
    gone: group('我的创作'),
  },
])('an override $why', ({ overrides, gone }) => {
  expect(labels(overrides)).toEqual(all.filter((label) => !gone.includes(label)));
});

test('an override renames a group', () => {
  expect(labels({ 'group:my-creations': { title: '作品' } })).toContain('作品');
});

test('a page below an entry belongs to it, a neighbour with a longer name does not', () => {
  expect(pathMatches('/canvas/7', '/canvas')).toBe(true);
  // The prefix is compared with its slash, and "/canvas-square" does not start with "/canvas/".
  expect(pathMatches('/canvas-square', '/canvas')).toBe(false);
});
