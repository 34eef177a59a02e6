// The references of a task, from whichever form its reporter or the cloud gave them in.

import type { VideoReferenceAsset } from '#common/cloud/video';
import { isRecord } from '#common/loose';
import { isWebAddress } from '#common/paths';
import type { ReportedVideoTask, VideoTaskSyncInput } from '#common/records/videoGeneration';
import { toList } from './records';

const addressesIn = (list: unknown) => toList(list).filter(isWebAddress);

/**
 * Entries without a web address are dropped before the places are counted. If the first of three
 * is dropped, the second gets index 1 and label 参考素材1, unless it brings its own. An index of 0
 * counts as missing.
 */
function assetsIn(list: unknown): VideoReferenceAsset[] {
  const hasAddress = (asset: unknown): asset is VideoReferenceAsset => isRecord(asset) && isWebAddress(asset.url);
  return toList(list)
    .filter(hasAddress)
    .map((asset, place) => ({
      id: asset.id,
      asset_type: asset.asset_type || 'image',
      original_name: asset.original_name || '',
      url: asset.url,
      role: asset.role || 'reference',
      index: asset.index || place + 1,
      label: asset.label || `参考素材${place + 1}`,
    }));
}

/**
 * Labels count within a kind, the index across both: two images and a video become 参考图1, 参考图2 and
 * 参考视频1 with the indexes 1, 2 and 3.
 */
function assetsFromAddresses({ input_assets: given }: ReportedVideoTask): VideoReferenceAsset[] {
  const describe = (list: unknown, asset_type: 'image' | 'video', label: string) =>
    addressesIn(list).map((url, place) => {
      // The query is cut off before the last part of the path is taken: "a/b.png?x=1" gives
      // "b.png".
      const original_name = url.split('?')[0]?.split('/').at(-1) ?? '';
      return { asset_type, original_name, url, role: 'reference' as const, label: `${label}${place + 1}` };
    });
  return [
    ...describe(given?.images || given?.reference_images, 'image', '参考图'),
    ...describe(given?.videos || given?.reference_videos, 'video', '参考视频'),
  ].map((asset, place) => ({ ...asset, index: place + 1 }));
}

/**
 * The first source that yields an asset wins whole; sources are not mixed. Bare addresses come
 * last, since they carry no role or label.
 */
export function normalizeReferenceAssets({ task, referenceAssets }: VideoTaskSyncInput): VideoReferenceAsset[] {
  const sources = [assetsIn(referenceAssets), assetsIn(task.input_assets?.assets), assetsFromAddresses(task)];
  return sources.find((assets) => assets.length > 0) ?? [];
}

export function normalizeReferenceUrls(task: ReportedVideoTask, assets: VideoReferenceAsset[]) {
  const join = (list: unknown, type: 'image' | 'video') => {
    const ofAssets = assets.filter((asset) => asset.asset_type === type).map(({ url }) => url);
    // The set keeps the first place of a repeated address, so the listed ones keep their order and
    // the assets add only what is missing.
    return [...new Set([...addressesIn(list), ...addressesIn(ofAssets)])];
  };
  return {
    images: join(task.input_assets?.images || task.reference_image_urls, 'image'),
    videos: join(task.input_assets?.videos || task.reference_video_urls, 'video'),
  };
}
