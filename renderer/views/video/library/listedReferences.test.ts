/*
 * Checks with one mixed record that `referenceImageItems` and `referenceLines` split its
 * references without repeating or losing any that has a URL.
 */
import { expect, test } from 'vitest';
import type { VideoReferenceAsset } from '#common/cloud/video';
import { referenceImageItems, referenceLines } from './listedReferences';

test('every reference of a record shows once, as a tile or as a line', () => {
  const record = {
    reference_assets: [
      { asset_type: 'file', url: 'https://c/a.PNG?x=1', role: 'style', original_name: '甲.png' },
      { asset_type: 'video', url: 'https://c/v?cover=a.png', original_name: '跑.mp4' },
      { asset_type: 'audio', url: 'https://c/s.mp3' },
      { asset_type: 'image', url: '' },
    ] as unknown as VideoReferenceAsset[],
    reference_image_urls: ['https://c/a.PNG?x=1', 'https://c/b'],
    reference_video_urls: ['https://c/v?cover=a.png', 'https://c/w', 'https://c/w', ''],
  };
  // The first URL is both an asset and a bare image but gives one tile. The second has no asset,
  // so its place supplies the number in its label.
  expect(referenceImageItems(record).map(({ label, role }) => `${label} ${role}`)).toEqual([
    '甲.png 风格',
    '参考图2 通用参考',
  ]);
  expect(referenceLines(record)).toEqual(['视频 · 跑.mp4', '素材 · https://c/s.mp3', '视频 · https://c/w']);
});
