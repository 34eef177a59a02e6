import { promiseTimeout, until } from '@vueuse/core';
import type { VideoTaskRequest } from '#common/cloud/video';
import type { CardOfVideo, VideoTaskSyncInput } from '#common/records/videoGeneration';
import { cloudClient } from '#shell/cloud/endpoints';
import { uploadVideoReference } from '#shell/cloud/videoReference';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { loadCatalog } from './catalog';
import { extractFrames } from './extractFrames';
import { createVideoPoller } from './poller';

/** What the executors need for videos: the cloud's service, the library, and a player. */
export const VIDEO_SERVICES = {
  loadCatalog,
  uploadReference: uploadVideoReference,
  submitTask: (request: VideoTaskRequest, card: CardOfVideo) => api.videoGen.invoke('submitTask', request, card),
  /** Answers the task that the node has in the store, once none is being ordered for it. */
  awaitOrder: (nodeId: string) => api.videoGen.invoke('awaitOrder', nodeId),
  poller: createVideoPoller({
    refresh: cloudClient.refreshVideoTask,
    wait: promiseTimeout,
    untilSignedIn: () => until(() => useCloudAuthStore().isLoggedIn).toBe(true),
  }),
  /** Answers the task's record in the library, or nothing when the user has deleted it. */
  syncTask: (input: VideoTaskSyncInput) => api.videoGen.invoke('syncTask', input),
  extractFrames,
  saveNodeFrames: (projectId: string, nodeId: string, frames: { id: string; dataUrl: string }[], hasMore: boolean) =>
    api.canvas.invoke('saveNodeFrames', projectId, nodeId, frames, hasMore),
  deleteNodeImage: (projectId: string, nodeId: string) => api.canvas.invoke('deleteNodeImage', projectId, nodeId),
};

export type VideoServices = typeof VIDEO_SERVICES;
