import { withWindow } from '#common/protocol/operations';
import { deleteGeneration, getDeletedGenerationIds, listGenerations } from './library';
import { getGeneration, selectUnfinishedIds } from './records';
import { saveGenerationVideo } from './save';
import { downloadRemoteVideo } from './saveAs';
import { runPendingDownloads } from './scheduler';
import { submitVideoTask } from './submit';
import { syncCloudTask, syncCloudTasks } from './sync';

export const videoGenOperations = {
  list: listGenerations,
  get: getGeneration,
  getDeletedIds: getDeletedGenerationIds,
  getUnfinishedIds: selectUnfinishedIds,
  submitTask: submitVideoTask,
  syncTask: syncCloudTask,
  syncTasks: syncCloudTasks,
  save: saveGenerationVideo,
  delete: deleteGeneration,
  runPendingDownloads,
};

export const cloudVideoOperations = {
  download: withWindow(downloadRemoteVideo),
};
