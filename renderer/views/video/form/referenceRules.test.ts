/*
 * Runs lists of references through the rules of a protocol and mode, and compares what is kept, in
 * which order, and under which index, label and role. The rows spell references as short texts,
 * which referenceOf turns into assets. The normalised list then shows whether it could be
 * submitted.
 */
import { expect, test } from 'vitest';
import { missingReferences, normalizeReferenceAssetList, type Reference, rulesFor } from './referenceRules';

/** "a image subject" is the picture a in the role of the subject. */
function referenceOf(text: string): Reference {
  // A single word such as "d" gets the defaults, a picture in the role reference. Without an id
  // there is no url, and normalising drops what has no url.
  const [id = '', asset_type = 'image', role = 'reference'] = text.split(' ');
  return {
    id,
    asset_type,
    role,
    url: id && `https://cloud/${id}`,
    original_name: '',
    index: 0,
    label: '',
  } as Reference;
}

const FRAMES = 'first_last_frame';

// In the first row d is fourth over all but the second picture, hence index 4 and 参考图2. The video
// b loses its style, as only pictures keep a role.
test.each([
  {
    why: 'labels count within their kind, indexes over all, and frames go',
    rules: rulesFor('seedance', 'image_to_video'),
    given: ['a image subject', 'f image first_frame', 'b video style', '', 'c audio', 'd'],
    kept: ['a 1 参考图1 subject', 'b 2 参考视频1 reference', 'c 3 素材1 reference', 'd 4 参考图2 reference'],
  },
  {
    why: 'slots keep only what was put into them',
    rules: rulesFor('unknown', FRAMES),
    given: ['a', 'z image last_frame'],
    kept: ['z 2 尾帧图 last_frame'],
    missing: '首尾帧模式需要分别上传首帧图和尾帧图',
  },
  {
    why: 'the first two pictures become the frames',
    rules: rulesFor('VEO', FRAMES),
    given: ['a image style', 'v video', 'b', 'c'],
    kept: ['a 1 首帧图 first_frame', 'b 2 尾帧图 last_frame'],
  },
  {
    why: 'a first frame that came later goes first',
    rules: rulesFor('veo', FRAMES),
    given: ['z image last_frame', 'a image first_frame'],
    kept: ['a 1 首帧图 first_frame', 'z 2 尾帧图 last_frame'],
  },
  {
    why: 'a last frame alone stays in its slot, and is enough',
    rules: rulesFor('veo', FRAMES),
    given: ['z image last_frame'],
    kept: ['z 1 首帧图 last_frame'],
  },
  {
    why: 'no frame is too few',
    rules: rulesFor('veo', FRAMES),
    given: [],
    kept: [],
    missing: '首尾帧模式支持 1 到 2 张图片',
  },
])('$why', ({ rules, given, kept, missing = '' }) => {
  const list = normalizeReferenceAssetList(given.map(referenceOf), rules);
  expect(list.map(({ id, index, label, role }) => `${id} ${index} ${label} ${role}`)).toEqual(kept);
  // Normalising again must change nothing, because the form does so whenever an asset or the rules
  // change.
  expect(normalizeReferenceAssetList(list, rules)).toEqual(list);
  expect(missingReferences(list, rules)).toBe(missing);
});
