/*
 * Checks the three pure steps of the size editor: `draftFor` chooses what it opens with,
 * `judgeDraft` turns typed sides into a value, a preview and a note, and `placeBeside` positions
 * it in the window. Each table feeds one function, so no page is needed.
 */
import { expect, test } from 'vitest';
import { draftFor, judgeDraft, newDraft, placeBeside } from './customSize';

/**
 * Repeats the text of customSize.ts, which does not export it; both must change together.
 */
const RANGE = '自定义尺寸范围为 1:3 到 3:1';
const ADJUSTED = '已按模型能力域自动调整';

// 1000 - 1000 % 16 = 992 is plain snapping and gets the note on multiples of 16. 300 would snap to
// 288 but is sent as 512, so it gets the general note.
test.each([
  { tab: 'ratio', w: 4, h: 1, modelId: '', outcome: { preview: RANGE, note: RANGE } },
  { tab: 'ratio', w: '', h: 1, modelId: '', outcome: { preview: RANGE, note: RANGE } },
  { tab: 'ratio', w: 100, h: 50, modelId: '', outcome: { preview: '格式非法' } },
  { tab: 'ratio', w: 3, h: 1, modelId: 'gpt-image-2', outcome: { value: '3:1', preview: '3840x1280' } },
  {
    tab: 'ratio',
    w: 14,
    h: 10,
    modelId: 'gpt-image-1',
    outcome: { value: '14:10', preview: '1536x1024', note: ADJUSTED },
  },
  { tab: 'pixels', w: 300, h: 300, modelId: '', outcome: { value: '512x512', preview: '512x512', note: ADJUSTED } },
  {
    tab: 'pixels',
    w: 1000,
    h: 1000,
    modelId: '',
    outcome: { value: '992x992', preview: '992x992', note: '已自动调整为 16 的倍数' },
  },
] as const)('$tab $w and $h for "$modelId"', ({ tab, w, h, modelId, outcome }) => {
  expect(judgeDraft({ ...newDraft(), tab, [tab]: { w, h } }, { modelId, tierId: '2k' })).toEqual(outcome);
});

// In the second row 16:9 is landscape while portrait is shown, so the usual 2:3 replaces it.
test.each([
  { value: '16:9', shown: 'landscape', opens: { tab: 'ratio', ratio: { w: 16, h: 9 } } },
  { value: '16:9', shown: 'portrait', opens: { tab: 'ratio', ratio: { w: 2, h: 3 } } },
  { value: '1536x1024', shown: undefined, opens: { tab: 'pixels', pixels: { w: 1536, h: 1024 } } },
  { value: '', shown: undefined, opens: newDraft() },
] as const)('the editor opens for "$value" while $shown is shown', ({ value, shown, opens }) => {
  expect(draftFor(newDraft(), value, shown)).toMatchObject(opens);
});

// In the second row 530 + 8 + 180 = 718 exceeds 592, so the top becomes 500 - 8 - 180 = 312, and
// left is capped at 960 - 8 - 260 = 692.
test.each([
  { why: 'below', anchor: { left: 100, top: 100, bottom: 130 }, at: { left: 100, top: 138 } },
  { why: 'above and further left', anchor: { left: 900, top: 500, bottom: 530 }, at: { left: 692, top: 312 } },
  {
    why: 'inside, when its anchor is scrolled out',
    anchor: { left: -50, top: 900, bottom: 930 },
    at: { left: 8, top: 412 },
  },
])('the editor stands $why', ({ anchor, at }) => {
  expect(placeBeside(anchor, { width: 260, height: 180 }, { width: 960, height: 600 })).toEqual(at);
});
