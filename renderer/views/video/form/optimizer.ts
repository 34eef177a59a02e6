// Lets a chat model rewrite the prompt. The page has no picker for it: the model is remembered, or the first at hand.

import { computed, type Ref, reactive, ref, shallowRef, watch } from 'vue';
import { messageOf } from '#common/errors';
import { translateError } from '#shell/errorMessages';
import { type ChosenModel, loadModelChoices, storedModel, storeModel } from '#shell/models/chosenModel';
import { ANSWER_UNUSED, instructModel } from '#shell/models/instructModel';
import { groupModelsOf } from '#shell/models/modelGroups';
import { recordUsage } from '#shell/models/modelUsageHints';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { useModelStore } from '#shell/stores/models';
import { OPTIMIZE_VIDEO_CN_PROMPT, OPTIMIZE_VIDEO_EN_PROMPT } from './optimizerPrompts';

const SETTING = 'aivideo_optimize';

export function usePromptOptimizer(prompt: Ref<string>) {
  const account = useCloudAuthStore();
  const store = useModelStore();
  const choice = shallowRef<ChosenModel>();
  const isRunning = ref(false);
  const error = ref('');

  const canRun = computed(() => Boolean(prompt.value.trim() && choice.value) && !isRunning.value);
  const tip = computed(() => {
    if (!prompt.value.trim()) return '请输入视频提示词后再优化';
    if (!choice.value) return '暂无可用提示词优化模型';
    return `使用 ${store.optionLabel(choice.value.providerId, choice.value.modelId)} 优化提示词`;
  });

  async function rememberedChoice(): Promise<ChosenModel | undefined> {
    const settings = await api.settings.invoke('getAll');
    // The choice kept under imagegen_optimize is passed along as the fallback for a page that has
    // stored none of its own.
    const stored = storedModel(settings, SETTING, storedModel(settings, 'imagegen_optimize'));
    // A stored pair counts only while a provider with that id still lists the model; otherwise
    // defaultChoice decides.
    const isOffered = store.providers.some(
      ({ id, models }) => id === stored.providerId && models.includes(stored.modelId),
    );
    return isOffered ? stored : undefined;
  }

  // Takes the first provider that lists a model at all, and within it a recommended chat model
  // before the others.
  function defaultChoice(): ChosenModel | undefined {
    const provider = store.providers.find(({ models }) => models.length > 0);
    if (!provider) return undefined;
    const { recommended, others } = groupModelsOf(provider.id, 'chat');
    return { providerId: provider.id, modelId: recommended[0] ?? others[0] ?? '' };
  }

  // Runs at the start and again whenever the account's models go from none to some or back, so a
  // later run may replace the choice. Both lookups read the store's providers and therefore wait
  // for loadModelChoices.
  async function chooseModel() {
    try {
      await loadModelChoices();
      choice.value = (await rememberedChoice()) ?? defaultChoice();
    } catch (failure) {
      error.value = messageOf(failure, '加载提示词优化模型失败');
    }
  }

  async function optimize(language: 'cn' | 'en') {
    // Model and text are held as they were at the call, since both may change while the answer is
    // on its way.
    const used = choice.value;
    const asked = prompt.value;
    if (!used || !canRun.value) return;
    isRunning.value = true;
    error.value = '';
    try {
      const instruction = language === 'cn' ? OPTIMIZE_VIDEO_CN_PROMPT : OPTIMIZE_VIDEO_EN_PROMPT;
      const answer = await instructModel(used.providerId, used.modelId, instruction, asked);
      if (!answer.trim()) throw new Error('AI 返回了空结果');
      // Text edited in the meantime wins: the rewrite is placed only over the very prompt that was
      // sent, and is otherwise reported as unused.
      if (prompt.value === asked) prompt.value = answer.trim();
      else error.value = ANSWER_UNUSED;
      // A usable answer gets the model remembered, whether or not it was placed. A blank or failed
      // one has already jumped to the catch.
      storeModel(SETTING, used);
      await recordUsage('chat', used.providerId, used.modelId);
    } catch (failure) {
      error.value = translateError(messageOf(failure, '优化失败'));
    } finally {
      isRunning.value = false;
    }
  }

  // Right after a start the account's models may come later than this page.
  watch(() => account.models.length > 0, chooseModel, { immediate: true });

  return reactive({ isRunning, error, canRun, tip, optimize });
}
