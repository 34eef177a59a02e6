/*
 * Sends a form's prompt to the chosen chat model with a fixed instruction and puts the reply in
 * its place. One request runs at a time, and a reply is used only if the prompt is still the text
 * that was sent. Otherwise, or after a failure, `error` holds a message that clears itself.
 */
import { refAutoReset } from '@vueuse/core';
import { computed, type Ref, reactive, ref } from 'vue';
import { messageOf } from '#common/errors';
import { translateError } from '#shell/errorMessages';
import { ANSWER_UNUSED, instructModel } from '#shell/models/instructModel';
import { recordUsage } from '#shell/models/modelUsageHints';
import type { ModelChoices } from '../stores/modelChoices';

/**
 * Both instructions ask for the bare prompt, because the reply goes into the form as it comes.
 */
const OPTIMIZE_CN_PROMPT = `你是一个专业的 AI 图片生成提示词工程师。请将以下描述优化为高质量的中文生图提示词。

优化要求：
1. 保持原始创意意图不变
2. 补充画面构图、光影、色调、风格等专业描述
3. 增加细节描述（材质、纹理、氛围等）
4. 结构清晰，主体描述在前，风格修饰在后
5. 控制在 200 字以内

请直接输出优化后的提示词，不要包含任何解释。`;

const OPTIMIZE_EN_PROMPT = `You are a professional AI image generation prompt engineer. Optimize the following description into a high-quality English image generation prompt.

Requirements:
1. Preserve the original creative intent
2. Add composition, lighting, color tone, and style descriptors
3. Include detail descriptions (materials, textures, atmosphere)
4. Structure: subject first, then style modifiers
5. Keep within 200 words

Output only the optimized prompt, no explanations.`;

const ERROR_MS = 5000;

/** Lets a chat model rewrite the prompt. `prompt` belongs to a store, so the answer arrives also after the page is left. */
export function usePromptOptimizer(form: ModelChoices, prompt: Ref<string>) {
  const optimizing = ref(false);
  const error = refAutoReset('', ERROR_MS);
  const isOffered = computed(() => Boolean(prompt.value.trim() && form.optimizeProviderId && form.optimizeModelId));

  async function optimize(language: 'cn' | 'en') {
    if (!isOffered.value || optimizing.value) return;
    // Read before the wait, so that the usage is recorded for the model that was asked, even if
    // the form has changed since.
    const { optimizeProviderId, optimizeModelId } = form;
    const asked = prompt.value;
    optimizing.value = true;
    error.value = '';
    try {
      const instruction = language === 'cn' ? OPTIMIZE_CN_PROMPT : OPTIMIZE_EN_PROMPT;
      const reply = await instructModel(optimizeProviderId, optimizeModelId, instruction, asked);
      // Compared untrimmed, so even one added blank keeps the user's text. An empty reply changes
      // nothing and shows no error.
      if (prompt.value !== asked) error.value = ANSWER_UNUSED;
      else if (reply) prompt.value = reply;
      // Reached also when the reply was not used, since the model did answer; a failed call skips
      // it.
      await recordUsage('chat', optimizeProviderId, optimizeModelId);
    } catch (failure) {
      error.value = translateError(messageOf(failure));
    }
    optimizing.value = false;
  }

  // `reactive` unwraps the refs, so callers read `optimizer.error` without `.value`; destructuring
  // it would cut that link.
  return reactive({ isOffered, optimizing, error, optimize });
}

export type PromptOptimizer = ReturnType<typeof usePromptOptimizer>;
