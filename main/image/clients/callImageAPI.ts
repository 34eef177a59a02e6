import { isCloudProvider, stripModelId } from '#common/cloud/modelKey';
import { requireCustomProvider, resolveCloudModelId } from '#main/cloud/cloudAccount';
import { isOfCurrentLogin, requireCloudToken } from '#main/cloud/cloudLogin';
import { writeBehindGate } from '#main/core/gate';
import { getModelProvider } from '#main/models/modelProviders';
import { inApiSlot } from '../transport/slots';
import { callCloudImageAPI } from './cloudClient';
import { callCustomImageAPI } from './customClient';
import { callDuoMiImageAPI } from './duomiClient';
import type { ImageApiResult, ImageOrder } from './order';

/** Asks the cloud or one of the user's services for one picture, as soon as a slot is free. */
export async function callImageAPI(providerId: string, order: ImageOrder): Promise<ImageApiResult[]> {
  const { slotWaitMs } = order.timing;
  const plain = { ...order, modelId: stripModelId(order.modelId) };
  if (isCloudProvider(providerId)) {
    const { cloudModelId } = resolveCloudModelId(order.modelId, 'image');
    const orderedWith = requireCloudToken();
    return inApiSlot(slotWaitMs, () => {
      if (!isOfCurrentLogin(orderedWith)) throw new Error('Cloud login required');
      return callCloudImageAPI(plain, cloudModelId);
    });
  }
  requireCustomProvider();
  return inApiSlot(slotWaitMs, async () => {
    const provider = await writeBehindGate(() => getModelProvider(providerId)); // it may have gone during the wait
    if (!provider) throw new Error(`Model provider not found: ${providerId}`);
    return provider.type === 'duomi' ? callDuoMiImageAPI(provider, plain) : callCustomImageAPI(provider, plain);
  });
}
