// Which references a model takes, and how they are ordered, named and sent in each mode.
import type { UploadedVideoAsset, VideoAssetType, VideoReferenceAsset, VideoReferenceRole } from '#common/cloud/video';
import { assetTypeLabel, referenceRoleLabel } from '../labels';

export type Reference = Required<VideoReferenceAsset>;

interface ProtocolCapability {
  assetTypes: VideoAssetType[];
  /** It takes first and last frame as one or two plain pictures, in their order. */
  firstLastFrameByImage: boolean;
}

export interface ReferenceRules extends ProtocolCapability {
  mode: string;
  isFrameMode: boolean;
}

const DEFAULT_PROTOCOL_CAPABILITY: ProtocolCapability = { assetTypes: ['image'], firstLastFrameByImage: false };
const PROTOCOL_CAPABILITIES = new Map<string, ProtocolCapability>([
  ['seedance', { assetTypes: ['image', 'video', 'audio'], firstLastFrameByImage: false }],
  ['veo', { assetTypes: ['image'], firstLastFrameByImage: true }],
  ['grok', { assetTypes: ['image'], firstLastFrameByImage: false }],
  ['openai_video', { assetTypes: ['image', 'video'], firstLastFrameByImage: false }],
]);

export const FRAME_ROLES = ['first_frame', 'last_frame'] as const;
export const IMAGE_ROLES: VideoReferenceRole[] = ['reference', 'subject', 'scene', 'style'];

export function rulesFor(protocol: string | undefined, mode: string): ReferenceRules {
  const capability = PROTOCOL_CAPABILITIES.get(protocol?.toLowerCase() ?? '') ?? DEFAULT_PROTOCOL_CAPABILITY;
  return { ...capability, mode, isFrameMode: mode === 'first_last_frame' };
}

export const isImage = (asset: Reference) => asset.asset_type === 'image';
export const isFrameRole = (role: VideoReferenceRole) => !IMAGE_ROLES.includes(role);

export function assetTypeOf(file: File): VideoAssetType {
  return (['video', 'audio'] as const).find((type) => file.type.startsWith(`${type}/`)) ?? 'image';
}

/** It gets its index and its label when the list is normalised. */
export function structureUploadedAsset(asset: UploadedVideoAsset, role: VideoReferenceRole): Reference {
  return {
    id: asset.id ?? `${Date.now()}-${Math.random().toString(36).slice(2)}`,
    asset_type: asset.asset_type || 'image',
    original_name: asset.original_name || asset.metadata?.original_name || '',
    url: asset.url || asset.storage_url || '',
    role,
    index: 0,
    label: '',
  };
}

export function normalizeReferenceAssetList(items: Reference[], rules: ReferenceRules): Reference[] {
  const assets = items.filter(({ url }) => url);
  if (!rules.isFrameMode) return numberWithinKinds(assets.filter(({ role }) => !isFrameRole(role)));
  const images = assets.filter(isImage);
  const frames = rules.firstLastFrameByImage
    ? framesByOrder(images)
    : FRAME_ROLES.map((role) => images.find((image) => image.role === role));
  return FRAME_ROLES.flatMap((slot, place) => {
    const frame = frames[place];
    if (!frame) return [];
    // A last frame that stands alone is sent first, and stays in its slot all the same.
    const role = frame.role === 'last_frame' ? frame.role : slot;
    return { ...frame, role, index: place + 1, label: referenceRoleLabel(slot) };
  });
}

function numberWithinKinds(assets: Reference[]): Reference[] {
  const counts = { 参考图: 0, 参考视频: 0, 素材: 0 };
  return assets.map((asset, place) => {
    const kind = isImage(asset) ? '参考图' : asset.asset_type === 'video' ? '参考视频' : '素材';
    counts[kind] += 1;
    return { ...asset, role: isImage(asset) ? asset.role : 'reference', index: place + 1, label: kind + counts[kind] };
  });
}

/** The first two pictures; one that was put into a slot takes that slot's place among them. */
function framesByOrder(images: Reference[]): Reference[] {
  const rankOf = ({ role }: Reference) => Number(role === 'last_frame') - Number(role === 'first_frame');
  return images.slice(0, 2).sort((a, b) => rankOf(a) - rankOf(b));
}

/** Why the normalised list cannot be submitted; empty when it can. */
export function missingReferences(assets: Reference[], rules: ReferenceRules): string {
  if (!rules.isFrameMode) return '';
  if (rules.firstLastFrameByImage) return assets.length > 0 ? '' : '首尾帧模式支持 1 到 2 张图片';
  return assets.length === FRAME_ROLES.length ? '' : '首尾帧模式需要分别上传首帧图和尾帧图';
}

/** Tells the video model what each picture is for. */
function referenceAssetNotes(assets: Reference[], rules: ReferenceRules): string {
  if (rules.isFrameMode) return '首帧图作为视频开始画面，尾帧图作为视频结束画面，生成两者之间自然连贯的过渡动作。';
  const lines = assets.filter(isImage).map(({ label, role }) => `- ${label}：${referenceRoleLabel(role)}`);
  return lines.length > 0 ? ['参考图说明：', ...lines].join('\n') : '';
}

/** What a submission says of the normalised list */
export function referencePayload(assets: Reference[], rules: ReferenceRules) {
  const urlsOf = (type: VideoAssetType) => assets.filter((asset) => asset.asset_type === type).map(({ url }) => url);
  return {
    reference_assets: assets,
    reference_image_urls: urlsOf('image'),
    reference_video_urls: urlsOf('video'),
    reference_audio_urls: urlsOf('audio'),
    reference_asset_notes: referenceAssetNotes(assets, rules),
  };
}

export const listTypes = (types: VideoAssetType[]) => types.map(assetTypeLabel).join('、');

/** Stands in place of an empty list. */
export function referenceHint({ mode, assetTypes, firstLastFrameByImage }: ReferenceRules): string {
  if (mode === 'image_to_video')
    return firstLastFrameByImage ? '图生视频支持 1-3 张参考图。' : '图生视频建议上传 1 张参考图。';
  return assetTypes.length > 1 ? `可选。支持${listTypes(assetTypes)}参考素材。` : '可选。当前模型仅支持图片参考素材。';
}

export function referenceGuide(assets: Reference[], rules: ReferenceRules): string {
  if (!rules.isFrameMode)
    return assets.some(isImage) ? '多张参考图可在提示词中使用“参考图1、参考图2”指定对应关系。' : '';
  return rules.firstLastFrameByImage
    ? '上传两张图时会作为首尾帧；仅上传一张图时由上游按首尾帧模式匹配。'
    : '首帧图会作为视频开始画面，尾帧图会作为视频结束画面。';
}
