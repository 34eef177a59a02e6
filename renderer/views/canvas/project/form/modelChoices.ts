import { warmHintsCache } from '#shell/models/modelUsageHints';
import { useModelStore } from '#shell/stores/models';
import { tellFailure } from '#shell/tellFailure';

/** What the form's lists of services and models are made from. They fill in when it has come. */
export function loadModelChoices(): void {
  useModelStore().fetchProviders().catch(tellFailure('加载模型服务失败'));
  void warmHintsCache();
}
