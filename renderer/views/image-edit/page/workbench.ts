// An opened picture with all that can be done to it.
import { type Ref, ref } from 'vue';
import type { LocationQuery, Router } from 'vue-router';
import { showToast } from '#shell/controls/overlays/toast';
import { createBrush } from '../editor/brush';
import type { Editor } from '../editor/editor';
import { whileBusy } from '../editor/failures';
import { loadPicture } from '../editor/pictures';
import { useCompare } from '../inpaint/compare';
import type { EditModel } from '../inpaint/editModel';
import { useInpaintForm } from '../inpaint/form';
import { useMask } from '../inpaint/mask';
import { promptTemplates } from '../inpaint/prompts';
import { useInpaintRun } from '../inpaint/run';
import { useCorner } from '../tools/corner/corner';
import { useCrop } from '../tools/crop';
import { useDraw } from '../tools/draw';
import { useFilter } from '../tools/filter';
import { useRotate } from '../tools/rotate';
import { useSticker } from '../tools/sticker/sticker';
import { useText } from '../tools/text';
import { type EditedRecord, textIn } from './record';
import { useSaving } from './saving';
import { tools } from './toolList';

export type Workbench = ReturnType<typeof createWorkbench>;

interface Page {
  record: Ref<EditedRecord>;
  editModel: EditModel;
  router: Router;
}

/**
 * Builds the tools around one editor. Mask and draw share a single brush, and the run and compare
 * share the form. It must be called within an effect scope, because mask, run and saving register
 * watchers or dispose handlers that have to end with the page.
 */
export function createWorkbench(editor: Editor, { record, editModel, router }: Page) {
  const brush = createBrush(editor);
  const corner = useCorner(editor);
  const mask = useMask(editor, brush);
  const form = useInpaintForm();
  const compare = useCompare(editor, form);
  const resetting = ref(false);

  async function reset() {
    // The picture is loaded before anything changes, so a failed load leaves the edits as they
    // were.
    editor.replaceBaseImage(await loadPicture(record.value.result_path, 'load failed'));
    corner.resetCornerSettings();
    // Comes after the new base and the corner settings, so that the history begins with the reset
    // picture.
    editor.restartHistory();
    editor.selectTool('select');
    showToast('已重置', { kind: 'success' });
  }

  // An absent, repeated or unknown tool or template matches no entry and leaves the current choice
  // alone. With tool=inpaint and template=remove the page opens ready to mask an object for
  // removal.
  function applyEditPresetsFromQuery(query: LocationQuery) {
    const tool = tools.find(({ id }) => id === textIn(query, 'tool'));
    if (tool) editor.selectTool(tool.id);
    const template = promptTemplates.find(({ id }) => id === textIn(query, 'template'));
    if (template) form.activeTemplate.value = template.id;
    // Set in every case, so without a preset the prompt becomes empty.
    form.inpaintPrompt.value = textIn(query, 'presetPrompt');
  }

  return {
    editor,
    brush,
    crop: useCrop(editor),
    corner,
    rotate: useRotate(editor),
    filter: useFilter(editor),
    text: useText(editor),
    sticker: useSticker(editor),
    draw: useDraw(editor, brush),
    mask,
    form,
    compare,
    run: useInpaintRun(editor, { record, editModel, form, mask, compare }),
    output: useSaving(
      record,
      { exportPicture: () => editor.inTurn(corner.getFinalExport), isDecided: compare.isDecided },
      router,
    ),
    resetting,
    // resetting covers the whole change of scene, including the time in which the picture loads.
    resetCanvas: () => whileBusy(resetting, '重置失败: ', () => editor.changeScene(reset)),
    applyEditPresetsFromQuery,
  };
}
