// Pictures load only near the screen, but every card has its size from the start: the layout is made of all of them.
import { computed, inject, shallowReactive, watch } from 'vue';
import { resolveSizeToPixelsDetailed } from '#common/pictures/imageSize';
import { getUpstreamNodeData } from '../../engine/upstream';
import type { OpenProject } from '../../project/openProject';
import { bringerOf } from '../../project/pictureUrls';
import { useOpenProject } from './cardContext';
import { WAKE } from './resting';

/** Width by height of the pictures that were loaded while these pages live */
const loaded = shallowReactive(new Map<string, number>());

/** As the node that made the picture had ordered it; a cut-out is like what it was cut from. */
function orderedRatio(open: OpenProject, image: string): number | undefined {
  const maker = bringerOf(image);
  const nodes = [open.getNode(maker)?.data, getUpstreamNodeData(open, maker, 'image-input')];
  const { size, tier_id: tierId } = nodes.find((data) => data?.size) ?? {};
  const sides = resolveSizeToPixelsDetailed(size, { modelId: open.project.image_model_id, tierId });
  return sides ? sides.w / sides.h : undefined;
}

export function usePictureRatio(image: () => string) {
  const open = useOpenProject();
  const ratio = computed(() => loaded.get(image()) ?? orderedRatio(open, image()));
  watch(
    ratio,
    inject(WAKE, () => {}),
    { flush: 'post' },
  );

  function learn({ target }: Event) {
    const { naturalWidth, naturalHeight } = target as HTMLImageElement;
    if (naturalWidth && naturalHeight) loaded.set(image(), naturalWidth / naturalHeight);
  }
  return { ratio, learn };
}
