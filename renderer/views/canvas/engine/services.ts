/*
 * Binds what a canvas run needs from outside, such as model calls, image orders, stored files and
 * balances, to the real back end and stores. Most entries pass their arguments on to `api` and
 * hand back its promise. Since a run takes them all as one object, a test can pass others in their
 * place.
 */
import { promiseTimeout } from '@vueuse/core';
import { recordUsage } from '#shell/models/modelUsageHints';
import { compressImage } from '#shell/pictures/images';
import { reduceReference } from '#shell/pictures/references';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { STORED_FILES } from '../project/canvasImages';
import type { EngineServices } from './executor';
import { VIDEO_SERVICES } from './video/videoServices';

export const ENGINE_SERVICES: EngineServices = {
  ...STORED_FILES,
  callModel: ({ providerId, modelId }, messages, options) =>
    api.llm.invoke('call', providerId, modelId, messages, options),
  // The flag comes after the spread, so it holds whatever the order itself says.
  generateImages: (order) => api.imageGen.invoke('generate', { ...order, omitRefImages: true }),
  awaitGeneration: (id) => api.imageGen.invoke('awaitGeneration', id),
  segment: (order) => api.matting.invoke('segment', order),
  awaitCutOut: (id) => api.matting.invoke('awaitTask', id),
  saveNodeImage: (projectId, nodeId, dataUrl) => api.canvas.invoke('saveNodeImage', projectId, nodeId, dataUrl),
  createCharacter: (projectId, character) => api.canvas.invoke('createCharacter', projectId, character),
  video: VIDEO_SERVICES,
  compressImage,
  reduceReference,
  recordUsage: (capability, { providerId, modelId }) => void recordUsage(capability, providerId, modelId),
  refreshBalances() {
    // Looked up at each call, because a Pinia store cannot be had before Pinia is active, and this
    // object is built on import.
    useCloudAuthStore()
      .refreshBalancesThrottled()
      .catch(() => {}); // the next refresh brings them
  },
  clock: { now: Date.now, wait: promiseTimeout },
};
