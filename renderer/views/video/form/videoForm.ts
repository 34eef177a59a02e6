// The request for a video. Everything in it stays after a submission, so that it can be sent again.
import { computed, reactive, ref } from 'vue';
import type { VideoSku, VideoTaskRequest } from '#common/cloud/video';
import { messageOf } from '#common/errors';
import { formatMoney } from '#shell/amounts';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { useSiteConfigStore } from '#shell/stores/siteConfig';
import type { VideoTasks } from '../tasks/tasks';
import { referencePayload } from './referenceRules';
import { useReferences } from './references';
import { useSpecification } from './specification';

/**
 * Takes the page's tasks as an argument, so a submitted task lands in the same list and followed
 * task that the page shows.
 */
export function useVideoForm(tasks: VideoTasks) {
  const account = useCloudAuthStore();
  const site = useSiteConfigStore();
  const texts = reactive({ prompt: '', negativePrompt: '' });
  /** Of loading, uploading and submitting */
  const error = ref('');
  const loading = ref(false);
  const submitting = ref(false);
  const specification = useSpecification();
  // Receives the form's own `error`, so that failures of uploading appear in the same place as
  // those of loading and submitting.
  const references = useReferences(specification, error);

  /** Empty while no price fits the choices */
  const cost = computed(() =>
    specification.sku ? `${formatMoney(specification.sku.credit_cost)} ${site.labels.credit}` : '',
  );
  /** What the user has yet to do; empty when the form is complete. */
  const missing = computed(() => {
    // The first unmet condition gives the text: with no SKU and an empty prompt, the user reads
    // only about the model. A prompt of blanks counts as empty.
    if (!specification.sku) return '请先选择可用的模型和规格';
    if (!texts.prompt.trim()) return '请输入视频提示词';
    return references.isUploading ? '请等待素材上传完成' : references.missing;
  });
  const canSubmit = computed(() => !missing.value && !submitting.value && !loading.value);

  async function reloadAll() {
    if (!account.isLoggedIn) return;
    loading.value = true;
    error.value = '';
    try {
      // `loadTasks` keeps its failures in its own `listError`, so only the catalog or the balances
      // can lead to the catch below.
      await Promise.all([specification.loadCatalog(), tasks.loadTasks(), account.refreshBalancesThrottled(true)]);
    } catch (failure) {
      error.value = messageOf(failure, '加载配置失败');
    } finally {
      loading.value = false;
    }
  }

  function requestFor(sku: VideoSku): VideoTaskRequest {
    // The user's choice goes before the SKU's own value. Because of `||`, an empty choice or a
    // duration of 0 falls back to the SKU as well.
    const { mode, duration, resolution, aspect_ratio } = specification.selection;
    return {
      sku_key: sku.sku_key,
      prompt: texts.prompt.trim(),
      negative_prompt: texts.negativePrompt.trim() || undefined,
      mode: mode || sku.mode || '',
      duration_seconds: duration || sku.duration_seconds,
      resolution: resolution || sku.resolution,
      aspect_ratio: aspect_ratio || sku.aspect_ratio,
      quality: sku.quality,
      ...referencePayload(references.assets, references.rules),
    };
  }

  async function submit() {
    if (!specification.sku || !canSubmit.value) return;
    // Built before the first await, so edits made while the submission runs cannot make the
    // request kept with the task differ from the one sent.
    const request = requestFor(specification.sku);
    error.value = '';
    submitting.value = true;
    try {
      const { task } = await api.videoGen.invoke('submitTask', request);
      // The request goes along to fill in what the cloud's task leaves out of the local record.
      // `submitting` stays true until the list has been reloaded too.
      await tasks.followSubmitted(task, request);
    } catch (failure) {
      error.value = messageOf(failure, '提交失败');
      void tasks.loadTasks(); // where no answer came, this shows whether there is a task all the same
    } finally {
      submitting.value = false;
    }
  }

  return reactive({
    texts,
    specification,
    references,
    error,
    loading,
    submitting,
    cost,
    missing,
    canSubmit,
    reloadAll,
    submit,
  });
}

export type VideoForm = ReturnType<typeof useVideoForm>;
