import { withWindow } from '../../common/operations.js';
import {
  getCloudEmbeddingState,
  setCloudEmbeddingModels,
  setCloudModels,
  setCloudPermissions,
  setPreferredCloudEmbeddingModel,
} from './cloudAccount.js';
import { getCloudToken, setCloudToken } from './cloudLogin.js';
import {
  createModelProvider,
  deleteModelProvider,
  getModelProvider,
  listModelProviders,
  updateModelProvider,
} from './modelProviders.js';
import { callLLMFromPage, cancelLLMFromPage } from './pageCalls.js';
import { fetchRemoteModels } from './remoteModels.js';

export const cloudOperations = {
  setToken: setCloudToken,
  getToken: getCloudToken,
  setPermissions: setCloudPermissions,
  setModels: setCloudModels,
  setEmbeddingModels: setCloudEmbeddingModels,
  setPreferredEmbeddingModel: setPreferredCloudEmbeddingModel,
  getEmbeddingState: getCloudEmbeddingState,
};

export const modelOperations = {
  list: listModelProviders,
  get: getModelProvider,
  create: createModelProvider,
  update: updateModelProvider,
  delete: deleteModelProvider,
  fetchRemote: (apiBase: string, apiKey: string) => fetchRemoteModels(apiBase, apiKey),
};

export const llmOperations = {
  call: withWindow(callLLMFromPage),
  cancel: cancelLLMFromPage,
};
