// The references of a record as its details show them: pictures as tiles, everything else as lines.
import type { VideoReferenceAsset } from '#common/cloud/video';
import type { VideoGeneration } from '#common/records/videoGeneration';
import { referenceRoleLabel } from '../labels';

type References = Pick<VideoGeneration, 'reference_assets' | 'reference_image_urls' | 'reference_video_urls'>;

/**
 * Either the declared type or the file extension is enough. The extension must end the part before
 * any `?` or `#`: `a.PNG?x=1` is an image, `v?cover=a.png` is not.
 */
const isImage = ({ asset_type, url }: VideoReferenceAsset) =>
  /image|图/i.test(asset_type) || /^[^?#]*\.(png|jpe?g|gif|webp|bmp|svg)([?#]|$)/i.test(url);
const isVideo = ({ asset_type, url }: VideoReferenceAsset) =>
  /video|视频/i.test(asset_type) || /^[^?#]*\.(mp4|mov|webm|avi|mkv|m4v)([?#]|$)/i.test(url);

/**
 * Drops empty entries and those without a URL, which could be neither shown nor matched.
 */
const assetsOf = (record: References) => record.reference_assets.filter((asset) => asset?.url);
const distinct = (urls: string[]) => [...new Set(urls.filter(Boolean))];

export function referenceImageItems(record: References) {
  const assets = assetsOf(record).filter(isImage);
  // Asset URLs come first and the set keeps the first of equals, so a bare URL that repeats an
  // asset adds no tile. `place` counts across both sources.
  return distinct([...assets.map(({ url }) => url), ...record.reference_image_urls]).map((url, place) => {
    const asset = assets.find((each) => each.url === url);
    const label = asset?.label || asset?.original_name || `参考图${place + 1}`;
    return { url, label, role: referenceRoleLabel(asset?.role) };
  });
}

export function referenceLines(record: References): string[] {
  const assets = assetsOf(record);
  const others = assets.filter((asset) => !isImage(asset));
  // Compared with all assets, images included, so that a URL already shown as a tile does not
  // return as a line.
  const bareVideos = distinct(record.reference_video_urls).filter((url) => !assets.some((asset) => asset.url === url));
  return [
    ...others.map((asset) => `${isVideo(asset) ? '视频' : '素材'} · ${asset.original_name || asset.url}`),
    ...bareVideos.map((url) => `视频 · ${url}`),
  ];
}
