/*
 * Turns a prompt, a picture or an inspiration into a template draft and hands it to onDraft. Each
 * way runs inside run, which clears the last error, shows a new one as text and empties busyText
 * at the end, and each finishes with analyze, which asks the chat model. loadChoices should come
 * first, because it restores the stored models and picks defaults, and without a chosen model the
 * questions fail.
 */
import { ref } from 'vue';
import { messageOf } from '#common/errors';
import { type Inspiration, referencesOf } from '#common/records/inspiration';
import { translateError } from '#shell/errorMessages';
import type { ChosenModel } from '#shell/models/chosenModel';
import type { ModelCapability } from '#shell/models/modelCapabilities';
import { groupModelsOf } from '#shell/models/modelGroups';
import { useModelStore } from '#shell/stores/models';
import { useNewest } from '#shell/stores/newest';
import { loadModelsAndSettings, useReversalChoices, useStoredModel } from '../../storedChoices';
import { analyzePrompt, reverseImageToPrompt } from './analysis';
import type { TemplateDraft } from './draft';

/** The first suitable model of the first service that has one, unless a service is chosen already. */
function pickDefault(chosen: ChosenModel, capability: ModelCapability) {
  if (chosen.providerId) return;
  for (const { id } of useModelStore().providers) {
    const [model] = groupModelsOf(id, capability).recommended;
    if (!model) continue;
    // Writes into the given object instead of replacing it, because chat and vision are handed out
    // by reference.
    Object.assign(chosen, { providerId: id, modelId: model });
    return;
  }
}

/** The three ways from something that the user has to a draft. One runs at a time, also with the wizard closed. */
export function useWizardSteps(onDraft: (draft: TemplateDraft) => void) {
  const { chosen: chat, restore: restoreChat } = useStoredModel('imagegen_optimize');
  const { vision, outputLang, stylePreset, restore: restoreReversal } = useReversalChoices();
  const { loading: isLoading, run: load } = useNewest();
  /** Empty while nothing runs */
  const busyText = ref('');
  const error = ref('');
  // Set before the analysis begins and not cleared by a failure, so the text won from a picture
  // outlasts a failed second step.
  const reversedPrompt = ref('');

  const loadChoices = () =>
    load(
      loadModelsAndSettings(),
      (settings) => {
        // Restoring comes before pickDefault, which has to see whether a service was stored.
        restoreChat(settings);
        restoreReversal(settings);
        pickDefault(chat, 'chat');
        pickDefault(vision, 'vision');
      },
      () => {}, // the choices stay as they were
    );

  // Takes a function rather than a promise, so that the checks at the start of a step also throw
  // inside the try and end up in error. A failure of onDraft is shown the same way.
  async function run(step: () => Promise<TemplateDraft>) {
    error.value = '';
    try {
      onDraft(await step());
    } catch (failure) {
      error.value = translateError(messageOf(failure, 'AI 拆解失败'));
    }
    busyText.value = '';
  }

  function analyze(prompt: string, text: string) {
    busyText.value = text;
    return analyzePrompt(chat, prompt);
  }

  const fromPrompt = (prompt: string) =>
    run(async () => {
      // Thrown before busyText is set, so the user sees the message without a sign of work.
      if (!prompt.trim()) throw new Error('请先填写完整提示词');
      return analyze(prompt.trim(), '正在拆解提示词...');
    });

  const fromImage = (image: string, hint: string) =>
    run(async () => {
      if (!image) throw new Error('请先上传图片');
      busyText.value = '正在反推图片提示词...';
      // The style and language are read once here, so changing them during the request has no
      // effect on it.
      const reversal = { image, hint: hint.trim(), style: stylePreset.value, language: outputLang.value };
      reversedPrompt.value = await reverseImageToPrompt(vision, reversal);
      const draft = await analyze(reversedPrompt.value, '正在拆解为创意模板...');
      // The spread comes first, so that these fields win over the 'manual' source from
      // normalizeDraft. The picture is both the source and the only reference.
      return { ...draft, source_type: 'image', source_image: image, presetRefImages: [image] };
    });

  const fromInspiration = (item?: Inspiration) =>
    run(async () => {
      if (!item) throw new Error('请先选择灵感');
      // The Chinese prompt is preferred, and the English one is used where it is blank.
      const prompt = item.prompt_cn.trim() || item.prompt_en.trim();
      if (!prompt) throw new Error('该灵感没有可用于拆解的提示词');
      const draft = await analyze(prompt, '正在拆解灵感提示词...');
      // The inspiration's own title wins over the model's. Without a cover the first reference
      // becomes the source picture, and without either it is ''.
      const references = referencesOf(item);
      return {
        ...draft,
        presetTitle: item.title || draft.presetTitle,
        presetRefImages: references,
        source_type: 'inspiration',
        source_image: item.cover_image || references[0] || '',
        source_inspiration_id: item.id,
      };
    });

  return {
    chat,
    vision,
    isLoading,
    busyText,
    error,
    reversedPrompt,
    loadChoices,
    fromPrompt,
    fromImage,
    fromInspiration,
  };
}
