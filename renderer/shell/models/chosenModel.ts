// The model that a page works with: what it is chosen from, and how the choice is kept for the next visit.
import type { RememberedModel, Settings } from '#common/records/settings';
import { storeSetting } from '../storage';
import { useModelStore } from '../stores/models';
import { warmHintsCache } from './modelUsageHints';

export interface ChosenModel {
  providerId: string;
  modelId: string;
}

/** What the lists of services and models are made from. They fill in when it has come. */
export async function loadModelChoices(): Promise<void> {
  await Promise.all([useModelStore().fetchProviders(), warmHintsCache()]);
}

export function storeModel(purpose: RememberedModel, { providerId, modelId }: ChosenModel): void {
  storeSetting(`${purpose}_provider_id`, providerId);
  storeSetting(`${purpose}_model_id`, modelId);
}

/** What is not among the settings is taken from `fallback`. */
export function storedModel(settings: Settings, purpose: RememberedModel, fallback?: ChosenModel) {
  return {
    providerId: settings[`${purpose}_provider_id`] || fallback?.providerId || '',
    modelId: settings[`${purpose}_model_id`] || fallback?.modelId || '',
  };
}
