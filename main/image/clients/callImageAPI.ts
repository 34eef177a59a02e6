import { isCloudProvider, stripModelId } from '#common/cloud/modelKey';
import type { ModelProvider } from '#common/modelProvider';
import { requireCustomProvider, resolveCloudModelId } from '#main/cloud/cloudAccount';
import { getCloudAccountId, isOfCurrentLogin, requireCloudToken } from '#main/cloud/cloudLogin';
import { writeBehindGate } from '#main/core/gate';
import { getModelProvider } from '#main/models/modelProviders';
import type { OpenTask } from '../openTasks';
import { inApiSlot } from '../transport/slots';
import type { Timing } from '../transport/timing';
import { callCloudImageAPI, pollCloudTask } from './cloudClient';
import { callCustomImageAPI } from './customClient';
import { callDuoMiImageAPI, pollDuoMiTask } from './duomiClient';
import type { ImageApiResult, ImageOrder, NoteTask } from './order';

/** Asks the cloud or one of the user's services for one picture, as soon as a slot is free. */
export async function callImageAPI(
  providerId: string,
  order: ImageOrder,
  noteTask: NoteTask,
): Promise<ImageApiResult[]> {
  const { slotWaitMs } = order.timing;
  const plain = { ...order, modelId: stripModelId(order.modelId) };
  if (isCloudProvider(providerId)) {
    const { cloudModelId } = resolveCloudModelId(order.modelId, 'image');
    const orderedWith = requireCloudToken();
    return inApiSlot(slotWaitMs, () => {
      if (!isOfCurrentLogin(orderedWith)) throw new Error('Cloud login required');
      return callCloudImageAPI(plain, noteTask, cloudModelId);
    });
  }
  requireCustomProvider();
  return inApiSlot(slotWaitMs, async () => {
    const provider = await requireProvider(providerId); // it may have gone during the wait
    if (provider.type === 'duomi') return callDuoMiImageAPI(provider, plain, noteTask);
    return callCustomImageAPI(provider, plain);
  });
}

/** Goes on asking for a picture whose task was noted: nothing is ordered. */
export async function awaitImageTask(providerId: string, task: OpenTask, timing: Timing): Promise<ImageApiResult[]> {
  const { task_id, account_id } = task;
  if (!isCloudProvider(providerId)) return pollDuoMiTask(await requireProvider(providerId), task_id, timing);
  if (account_id !== getCloudAccountId()) throw new Error('Cloud login required'); // it may just have ended
  return pollCloudTask(task_id, timing);
}

async function requireProvider(id: string): Promise<ModelProvider> {
  const provider = await writeBehindGate(() => getModelProvider(id));
  if (!provider) throw new Error(`Model provider not found: ${id}`);
  return provider;
}
