import { useTimeoutFn } from '@vueuse/core';
import { onScopeDispose, watch } from 'vue';
import { sideAt } from '#shell/pictures/surface';
import { paintScene, type Scene } from './scene';
import { inWorker, mapSeveral } from './work';

const DRAFT_SIZE = 1200;
/** Enough for the frames of an animation */
const KEPT_DRAFTS = 32;
const REST_MS = 150;
/** What a graphics card shows in one piece; only very long pictures and collages are larger. */
const MOST_PIXELS = 16_000_000;
const LONGEST_SIDE = 16_384;

/** Runs the work once more when it was asked for meanwhile, however often that was. */
function oneAtATime(work: () => Promise<void>) {
  let isRunning = false;
  let isWanted = false;
  return async () => {
    isWanted = true;
    if (isRunning) return;
    isRunning = true;
    while (isWanted) {
      isWanted = false;
      await work().catch((error) => console.error('Painting the preview failed:', error));
    }
    isRunning = false;
  };
}

interface Stage {
  scene: () => Scene;
  /** The scene is about to change again: a draft will do. */
  isMoving: () => boolean;
  show: (picture: ImageBitmap, scene: Scene, isDraft: boolean) => void;
}

/**
 * Follows a changing scene with drafts, painted here from reduced pictures. Once it rests, a worker paints it as it
 * would be saved.
 */
export function useLivePainting({ scene, isMoving, show }: Stage) {
  const drafts = new Map<Blob, ImageBitmap>();
  let isStopped = false;

  function forgetDrafts(keep: (bytes: Blob) => boolean) {
    for (const [bytes, picture] of drafts) {
      if (keep(bytes)) continue;
      picture.close();
      drafts.delete(bytes);
    }
  }

  async function prepareDrafts({ layers }: Scene) {
    const needed = new Set(layers.map(({ bytes }) => bytes));
    const missing = [...needed].filter((bytes) => !drafts.has(bytes));
    await mapSeveral(missing, async (bytes) => drafts.set(bytes, await inWorker('reduce', bytes, DRAFT_SIZE)));
    forgetDrafts((bytes) => !isStopped && (needed.has(bytes) || drafts.size <= KEPT_DRAFTS));
  }

  function lendDraft(bytes: Blob, draw: (picture: ImageBitmap) => void) {
    const picture = drafts.get(bytes);
    if (picture) draw(picture);
  }

  const paintExactly = oneAtATime(async () => {
    if (isStopped || isMoving()) return;
    const painted = scene();
    const picture = await inWorker('toBitmap', painted, Math.min(LONGEST_SIDE, sideAt(painted, MOST_PIXELS)));
    if (!isStopped && painted === scene()) show(picture, painted, false);
    else picture.close();
  });
  const rest = useTimeoutFn(paintExactly, REST_MS, { immediate: false });

  const paintDraft = oneAtATime(async () => {
    await new Promise(requestAnimationFrame);
    if (isStopped) return;
    const painted = scene();
    await prepareDrafts(painted);
    const { canvas } = await paintScene(painted, lendDraft, { maxSize: DRAFT_SIZE, isDraft: true });
    if (isStopped) return;
    show(canvas.transferToImageBitmap(), painted, true);
    rest.start();
  });

  watch([scene, isMoving], paintDraft, { immediate: true });
  onScopeDispose(() => {
    isStopped = true;
    forgetDrafts(() => false);
  });
}
