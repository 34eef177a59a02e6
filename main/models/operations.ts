import { withWindow } from '#common/protocol/operations';
import {
  createModelProvider,
  deleteModelProvider,
  getModelProvider,
  listModelProviders,
  updateModelProvider,
} from './modelProviders';
import { callLLMFromPage, cancelLLMFromPage } from './pageCalls';
import { fetchRemoteModels } from './remoteModels';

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
