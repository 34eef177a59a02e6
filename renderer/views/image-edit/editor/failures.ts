import type { Ref } from 'vue';
import { toastFailure } from '#shell/tellFailure';

/** Work that runs once at a time: the flag stands meanwhile, and a failure ends in a toast. */
export async function whileBusy(flag: Ref<boolean>, failureLead: string, work: () => Promise<void>) {
  if (flag.value) return;
  flag.value = true;
  await work().catch(toastFailure(failureLead));
  flag.value = false;
}
