/*
 * Holds the settings for rounded corners and margins, shows them live on the canvas and bakes them
 * into the picture on export. The fields write to `settings` as typed, while painting and export
 * read `normalized`, so a half-typed number never reaches a picture. Both paint through
 * paintCorners, once around the live scene and once around the flattened picture. Applying makes
 * the export the new base image and starts the settings afresh.
 */
import { computed, ref, watch } from 'vue';
import { clampNumber } from '#common/numbers';
import { showToast } from '#shell/controls/overlays/toast';
import { type Corner, createSurface } from '#shell/pictures/surface';
import { toastFailure } from '#shell/tellFailure';
import type { Editor } from '../../editor/editor';
import { flattenToImage } from '../../editor/exporting';
import { isLayer } from '../../editor/objects';
import { sizeOf } from '../../editor/pictures';
import {
  cornerOptions,
  type Edge,
  edgeOptions,
  hasCornerSettings,
  hasPadding,
  normalizeAllCornerSettings,
  paddingWithin,
  startSettings,
} from './cornerSettings';
import { paintCorners } from './paintCorners';

const FRAME_COLOR = 'rgba(59,130,246,0.35)';

export function useCorner(editor: Editor) {
  const { base } = editor;
  /** As the fields hold them, also while a number is half typed */
  const settings = ref(startSettings());
  // Half the shorter side, the point where two arcs on that side meet: a picture of 401 by 300
  // allows 150.
  const cornerMaxRadius = computed(() => Math.floor(Math.min(base.value.size.width, base.value.size.height) / 2));
  const normalized = computed(() => normalizeAllCornerSettings(settings.value, cornerMaxRadius.value));

  function normalizeAll() {
    settings.value = normalized.value;
  }
  // A new base image may be smaller, so radii entered for the old one are cut to the new range.
  watch(cornerMaxRadius, normalizeAll);

  function normalizeCornerRadius(corner: Corner) {
    settings.value.radius[corner] = clampNumber(settings.value.radius[corner], 0, cornerMaxRadius.value);
  }

  // Looks at the opposite edge too: with bottom at 60, a top of 80 becomes 99 - 60 = 39.
  function normalizeCornerPadding(edge: Edge) {
    settings.value.padding[edge] = paddingWithin(settings.value.padding, edge);
  }

  function applyLinkedCornerRadius(value: number) {
    const { radius, radiusLinked } = settings.value;
    settings.value.linkedRadius = value;
    for (const { key } of cornerOptions) if (radiusLinked[key]) radius[key] = value;
  }

  function applyLinkedCornerPadding(value: number) {
    const { padding, paddingLinked } = settings.value;
    settings.value.linkedPadding = value;
    for (const { key } of edgeOptions) if (paddingLinked[key]) padding[key] = value;
    // One value on opposite edges can be too much for both: 60 on all four leaves top and right at
    // 39. `linkedPadding` itself keeps the 60.
    normalizeAll();
  }

  function resetCornerSettings() {
    settings.value = startSettings();
  }

  /** The picture that is saved or handed on, from any tool. Only within the editor's turn. */
  async function getFinalExport() {
    const picture = await flattenToImage(editor);
    if (!hasCornerSettings(normalized.value)) return picture;
    const context = createSurface(picture);
    paintCorners(context, {
      settings: normalized.value,
      frame: { left: 0, top: 0, ...sizeOf(picture) },
      pixel: 1,
      paintPicture: () => context.drawImage(picture, 0, 0),
    });
    // Its pixels are on the surface by now, so the memory is freed without waiting for garbage
    // collection.
    picture.close();
    return context.canvas.transferToImageBitmap();
  }

  async function apply() {
    editor.replaceBaseImage({ pixels: await getFinalExport() });
    // The corners are part of the pixels now. Settings left in place would be painted and exported
    // a second time.
    resetCornerSettings();
    editor.selectTool('select');
    editor.saveHistory();
    showToast('边角已应用', { kind: 'success' });
  }

  // The preview is only a way of painting. Within margins objects show elsewhere than they lie, and cannot be taken.
  function refreshCornerPreview() {
    if (editor.activeTool.value !== 'corner') return;
    editor.allowSelecting(!hasPadding(normalized.value));
    editor.repaint();
  }
  // Deep, because the fields change single radii and margins inside the object without replacing
  // it.
  watch(settings, refreshCornerPreview, { deep: true });

  editor.defineTool('corner', {
    enter: refreshCornerPreview,
    paint(context, paintScene) {
      if (!hasCornerSettings(normalized.value)) return paintScene();
      // Radii are in the picture's own pixels, so the display scale converts them: 100 at a scale
      // of 0.5 is drawn as 50.
      const { region: frame, displayScale: pixel } = base.value;
      paintCorners(context, { settings: normalized.value, frame, pixel, paintPicture: () => paintScene(isLayer) });
      // Drawn after paintCorners has restored the context, so the outline is neither clipped nor
      // shrunk and shows the full frame around the margins.
      context.strokeStyle = FRAME_COLOR;
      context.strokeRect(frame.left, frame.top, frame.width, frame.height);
    },
  });

  return {
    settings,
    cornerMaxRadius,
    normalizeCornerRadius,
    normalizeCornerPadding,
    applyLinkedCornerRadius,
    applyLinkedCornerPadding,
    resetCornerSettings,
    getFinalExport,
    applyCornerSettings: () => editor.changeScene(apply).catch(toastFailure('应用边角失败: ')),
  };
}
