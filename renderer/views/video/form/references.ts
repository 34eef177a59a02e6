// The references of the form. Each one goes to the cloud as soon as it is chosen.
import { computed, onScopeDispose, type Ref, reactive, shallowReactive, shallowRef, watch } from 'vue';
import type { VideoAssetType, VideoReferenceRole } from '#common/cloud/video';
import { messageOf } from '#common/errors';
import { uploadVideoReference } from '#shell/cloud/videoReference';
import { dataUriToBlob, loadAsDataUri } from '#shell/pictures/images';
import {
  assetTypeOf,
  isFrameRole,
  listTypes,
  missingReferences,
  normalizeReferenceAssetList,
  type Reference,
  rulesFor,
  structureUploadedAsset,
} from './referenceRules';
import type { Specification } from './specification';

interface Upload {
  file: File;
  type: VideoAssetType;
}

/** Nothing when the picture cannot be read. */
async function uploadOfPicture(path: string): Promise<Upload | undefined> {
  const [image] = await loadAsDataUri([path], { maxSize: 1600, quality: 0.9 });
  if (!image) return undefined;
  const blob = dataUriToBlob(image.dataUri);
  const stem = image.name.replace(/\.[^.]*$/, '') || 'gallery-image';
  // The ending follows the type of the loaded data and not the old name: a photo.webp that arrives
  // as JPEG is sent as photo.jpg.
  const name = `${stem}.${blob.type === 'image/png' ? 'png' : 'jpg'}`;
  return { file: new File([blob], name, { type: blob.type }), type: 'image' };
}

/**
 * Keeps the uploaded references in step with the chosen model and mode. Each call that adds files
 * is one pick with its own symbol, and its uploads may touch the list or the error only while that
 * symbol is in the set.
 */
export function useReferences(specification: Specification, error: Ref<string>) {
  /** Always normalised for the rules at hand */
  const assets = shallowRef<Reference[]>([]);
  /** The picks whose uploads run and still count */
  const picks = shallowReactive(new Set<symbol>());

  const rules = computed(() => rulesFor(specification.model?.provider_protocol, specification.selection.mode));
  const isUploading = computed(() => picks.size > 0);
  const missing = computed(() => missingReferences(assets.value, rules.value));

  function set(list: Reference[]) {
    assets.value = normalizeReferenceAssetList(list, rules.value);
  }

  function reset() {
    // Requests under way are not stopped by this; uploadAll finds its symbol gone and ignores
    // their answers and failures.
    picks.clear();
    set([]);
  }

  // Synchronous, so that nobody can read a list still shaped by the old rules after the mode or
  // model has changed.
  watch(rules, () => set(assets.value), { flush: 'sync' });
  // The counter rises inside chooseModel, so the references of the earlier model are gone before
  // that call returns.
  watch(() => specification.resets, reset, { flush: 'sync' });
  onScopeDispose(reset);

  function add(asset: Reference) {
    // A frame slot holds one picture: a new first_frame replaces the earlier one, while references
    // in other roles pile up.
    const others = assets.value.filter(({ role }) => !isFrameRole(role) || role !== asset.role);
    if (asset.url) set([...others, asset]);
  }

  /** One after another; a failure ends the pick, and what it has brought so far stays. */
  async function uploadAll(sources: (() => Promise<Upload | undefined>)[], role: VideoReferenceRole, fallback: string) {
    if (sources.length === 0) return;
    const pick = Symbol();
    // Entered before the first wait, so isUploading is already true when the call returns its
    // promise.
    picks.add(pick);
    error.value = '';
    try {
      for (const read of sources) {
        const upload = await read();
        const answer = upload && (await uploadVideoReference(upload.file, upload.type));
        // Asked after both waits, since a reset may fall into either; returning also skips the
        // sources that are left. An unreadable picture merely brings no answer, and the loop goes
        // on.
        if (!picks.has(pick)) return;
        if (answer?.asset) add(structureUploadedAsset(answer.asset, role));
      }
    } catch (failure) {
      if (picks.has(pick)) error.value = messageOf(failure, fallback);
    } finally {
      picks.delete(pick);
    }
  }

  function addFiles(files: File[], role: VideoReferenceRole = 'reference') {
    const { assetTypes } = rules.value;
    // The type is checked only when a file's turn comes, so files ahead of a refused one are still
    // uploaded.
    const sources = files.map((file) => async () => {
      const type = isFrameRole(role) ? 'image' : assetTypeOf(file);
      if (!assetTypes.includes(type)) throw new Error(`当前模型支持的参考素材：${listTypes(assetTypes)}`);
      return { file, type };
    });
    return uploadAll(sources, role, '上传素材失败');
  }

  function addFromGallery(paths: string[], role: VideoReferenceRole) {
    const sources = paths.map((path) => () => uploadOfPicture(path));
    return uploadAll(sources, role, '从图库上传参考图失败');
  }

  function changeRole(changed: Reference, role: VideoReferenceRole) {
    // Found by identity, and normalising makes new objects. The reference must therefore come from
    // the current list; an older copy changes nothing.
    set(assets.value.map((asset) => (asset === changed ? { ...asset, role } : asset)));
  }

  function remove(removed: Reference) {
    // The rest is numbered anew: outside frame mode, removing 参考图1 turns the former 参考图2 into
    // 参考图1, so a prompt that names it now means another picture.
    set(assets.value.filter((asset) => asset !== removed));
  }

  return reactive({ assets, rules, isUploading, missing, addFiles, addFromGallery, changeRole, remove });
}

export type References = ReturnType<typeof useReferences>;
