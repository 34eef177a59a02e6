/*
 * Gathers the provider functions and the one-off model calls into two objects, which
 * main/operations.ts puts under the model and llm namespaces.
 */
import type { LlmCallOptions, ModelMessage } from '#common/chat';
import { type AskingWindow, withWindow } from '#common/protocol/operations';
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
  // Passes on two arguments only, so a caller cannot set the time limit that fetchRemoteModels
  // takes as its third.
  fetchRemote: (apiBase: string, apiKey: string) => fetchRemoteModels(apiBase, apiKey),
};

export const llmOperations = {
  call: withWindow(
    (
      window: AskingWindow,
      provider: string,
      model: string,
      messages: ModelMessage[],
      options?: LlmCallOptions | null,
    ) => callLLMFromPage(window, provider, model, messages, options),
  ),
  cancel: cancelLLMFromPage,
};
