/*
 * Gathers the functions of the video modules into two tables, where callers find them by key. Most
 * entries are the functions themselves, so their own checks, defaults and failures reach the
 * caller unchanged.
 */
import { withWindow } from '#common/protocol/operations';
import { withoutNotes } from '#main/core/images';
import { saveWaitingVideos } from './autoSave';
import { deleteGeneration, getDeletedGenerationIds, listGenerations } from './library';
import { getGeneration, selectUnfinishedIds } from './records';
import { saveGenerationVideo } from './save';
import { downloadRemoteVideo } from './saveAs';
import { awaitVideoOrder, submitVideoTask } from './submit';
import { syncCloudTask, syncCloudTasks } from './sync';

/**
 * Defaults lie in the functions: "delete" without a second argument keeps the file, and
 * "runPendingDownloads" brings its limit into 1 to 5, so that 50 saves at most five videos.
 */
export const videoGenOperations = {
  list: listGenerations,
  get: getGeneration,
  getDeletedIds: getDeletedGenerationIds,
  getUnfinishedIds: selectUnfinishedIds,
  /** What cannot be decoded stays as it is, and the service decides. */
  prepareReference: (picture: Uint8Array) => withoutNotes(picture).catch(() => picture),
  submitTask: submitVideoTask,
  awaitOrder: awaitVideoOrder,
  syncTask: syncCloudTask,
  syncTasks: syncCloudTasks,
  save: saveGenerationVideo,
  delete: deleteGeneration,
  runPendingDownloads: saveWaitingVideos,
};

export const cloudVideoOperations = {
  download: withWindow(downloadRemoteVideo),
};
