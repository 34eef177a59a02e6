/*
 * Measures how the time to group and label cloud models grows with their number. `timeToOffer`
 * puts a made-up catalogue into the account store, reads the providers back from the model store
 * and labels each model it's offered. Doubling the catalogue should cost little more than double
 * the time.
 */
import { createPinia, setActivePinia } from 'pinia';
import type { CloudModel } from '#common/cloud/account';
import { groupAndSort } from '#shell/models/modelCapabilities';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { useModelStore } from '#shell/stores/models';
import { medianTime } from '../tools';

/** Each id is offered by two providers. */
function catalogue(size: number): CloudModel[] {
  return Array.from({ length: size }, (_, number) => ({
    id: number,
    model_id: `model-${Math.floor(number / 2)}`,
    name: `Model ${number}`,
    type: number % 3 ? 'chat' : 'image',
    provider_name: `Provider ${number % 7}`,
    provider_type: 'openai',
  }));
}

/** What a picker does when it opens after the account was loaded. */
function timeToOffer(size: number): number {
  // New stores for each call keep one size's state out of the next.
  setActivePinia(createPinia());
  const account = useCloudAuthStore();
  const store = useModelStore();
  account.isLoggedIn = true;
  return medianTime(201, () => {
    // A new list in each run makes the values derived from it stale, so every run computes them
    // again.
    account.models = catalogue(size);
    for (const { id, models } of store.providers) {
      const groups = groupAndSort(models, 'chat', { cloudTypeOf: (model) => store.cloudTypeOf(id, model) });
      for (const model of [...groups.recommended, ...groups.others]) store.optionLabel(id, model);
    }
  });
}

export const measurements = [
  {
    name: 'grouping and labelling 2000 cloud models, against 1000',
    async run() {
      timeToOffer(1000); // warms up
      return { value: timeToOffer(2000), reference: timeToOffer(1000), unit: 'ms', aim: 'at most 2.5 times' };
    },
  },
];
