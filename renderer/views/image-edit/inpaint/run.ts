// One run: from the user's mask and words to the candidates of a model.

import { onScopeDispose, type Ref, ref, shallowRef } from 'vue';
import { messageOf } from '#common/errors';
import { assertImagePromptLength } from '#common/pictures/imagePrompt';
import { DEFAULT_QUALITY_ID } from '#common/pictures/imageSize';
import type { ImageGeneration } from '#common/records/imageGeneration';
import { showToast } from '#shell/controls/overlays/toast';
import { recordUsage } from '#shell/models/modelUsageHints';
import { useSiteConfigStore } from '#shell/stores/siteConfig';
import { isFinished } from '#views/image-gen/generations';
import type { Editor } from '../editor/editor';
import { flattenToImage } from '../editor/exporting';
import { loadPicture } from '../editor/pictures';
import type { EditedRecord } from '../page/record';
import type { Compare } from './compare';
import type { EditModel } from './editModel';
import type { InpaintForm } from './form';
import type { Mask } from './mask';
import { buildFinalPrompt } from './prompts';
import { encodeUploads, inferSizeKey } from './request';
import { classifyError, progressText } from './runTexts';

interface Parts {
  record: Readonly<Ref<EditedRecord>>;
  editModel: EditModel;
  form: InpaintForm;
  mask: Mask;
  compare: Compare;
}

/**
 * One finished record is enough to go on. If there is none, the first error found among the
 * records becomes the failure that the user reads; if one of the finished pictures fails to load,
 * the whole call fails.
 */
async function loadCandidates(records: ImageGeneration[]) {
  const finished = records.filter(isFinished);
  if (!finished.length) throw new Error(records.find(({ status }) => status !== 'done')?.error || '所有候选均失败');
  return Promise.all(
    finished.map(async ({ result_path }) => (await loadPicture(result_path, 'image load failed')).pixels),
  );
}

export function useInpaintRun(editor: Editor, { record, editModel, form, mask, compare }: Parts) {
  const inpainting = ref(false);
  const progressMessage = ref('');
  /** Were made, and are paid for, but could not be fetched. */
  const lostPictures = shallowRef<ImageGeneration[]>([]);
  let isCancelled = false;
  let isLeft = false;

  // The subscription lasts as long as the scope, so events that arrive while no run is under way
  // are ignored.
  const stopListening = api.imageGen.onProgress((event) => {
    if (inpainting.value) progressMessage.value = progressText(event);
  });
  // Leaving does not end a run that is waiting. It only sets isLeft, which makes the run stop at
  // its next check and keeps its messages off other pages.
  onScopeDispose(() => {
    stopListening();
    isLeft = true;
  });

  function whatIsMissing() {
    // With templates off there is no template to allow an empty text, so a prompt is then
    // required.
    if (!form.inpaintPrompt.value.trim() && !form.template.value?.allowEmpty) return '请输入重绘提示词';
    return mask.hasAnyMask() ? undefined : '请先涂抹需要重绘的区域';
  }

  // Edit layers that are to be kept stay out of the source; otherwise they are flattened into it
  // and the model sees them.
  const getSourceForInpaint = () => flattenToImage(editor, { withLayers: !form.keepEditLayers.value });

  /** Asked after every wait. A call to the back end cannot be stopped, and its records stay. */
  function isGivenUp() {
    if (isCancelled && !isLeft) showToast('已取消重绘');
    return isCancelled || isLeft;
  }

  async function run() {
    const prompt = buildFinalPrompt(form.inpaintPrompt.value, form.template.value);
    assertImagePromptLength(prompt, '重绘提示词');
    const { providerId, modelId } = editModel.model.value;
    const batchCount = form.batchCount.value;
    // Base, source and mask are taken in one turn of the editor, so that they describe the same
    // state of the picture. The base is kept to find out later whether the picture was replaced
    // during the run.
    const start = await editor.inTurn(async () => ({
      base: editor.base.value,
      source: await getSourceForInpaint(),
      mask: mask.generateMask(),
    }));
    const uploads = await encodeUploads(start.source, start.mask);
    if (isGivenUp()) return;

    const size = inferSizeKey(start.source);
    const quality = record.value.quality || DEFAULT_QUALITY_ID;
    const options = { prompt, ...uploads, modelProviderId: providerId, modelId, size, quality, batchCount };
    const records = await api.imageGen.invoke('generate', { ...options, omitRefImages: true });
    if (isGivenUp()) return;
    // A record that is not done but has a result_url was made and then not fetched. If all 4 of 4
    // are like that, the run ends without an error and the list tells of them; with 3 of 4, the
    // remaining one is still loaded.
    lostPictures.value = records.filter(({ status, result_url }) => status !== 'done' && result_url);
    if (lostPictures.value.length === records.length) return;
    const candidates = await loadCandidates(records);
    if (isGivenUp()) return;
    // Not waited for, so a slow note of the usage cannot hold back the comparison.
    void recordUsage('image', providerId, modelId);

    // The mask fits only the picture that it was painted on.
    const before = await editor.inTurn(() => (editor.base.value === start.base ? getSourceForInpaint() : start.source));
    // With the base unchanged, a fresh flattening includes edits made during the run, and the
    // first source can be freed. With another base the first source itself is shown as "before"
    // and must stay open.
    if (before !== start.source) start.source.close();
    compare.comparison.value = { before, mask: start.mask, candidates };
    // Counts the lost pictures too, as their status is not "done" either.
    const failed = records.filter(({ status }) => status !== 'done').length;
    if (failed) showToast(`生成 ${candidates.length}/${records.length} 张成功，${failed} 张失败`, { kind: 'warning' });
  }

  async function runInpaint() {
    if (inpainting.value || !editModel.ensureEditModelConfigured() || !compare.isDecided()) return;
    const missing = whatIsMissing();
    if (missing) return showToast(missing, { kind: 'warning' });
    // Set before the first wait, so a second click finds the flag and returns at the guard above.
    // isCancelled must be cleared as well, or an earlier cancel would end the new run at its first
    // check.
    inpainting.value = true;
    isCancelled = false;
    progressMessage.value = '准备中...';
    try {
      await run();
    } catch (error) {
      console.error('[Inpaint]', error);
      const reason = classifyError(messageOf(error), useSiteConfigStore().labels.token);
      if (!isLeft) showToast(`重绘失败：${reason}`, { kind: 'error' });
    } finally {
      inpainting.value = false;
    }
  }

  // Only asks the run to stop. inpainting stays true until the pending call has returned, so no
  // new run can start before that.
  function cancelInpaint() {
    isCancelled = true;
    progressMessage.value = '取消中...';
    showToast('已请求取消，等待当前批次完成后停止');
  }

  return { inpainting, progressMessage, lostPictures, runInpaint, cancelInpaint };
}
