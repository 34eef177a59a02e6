/*
 * Gathers what can be done with accounts, cut-outs and their tasks into one object. Here
 * getProvider is the summary of an account, and fetchCloudQuota comes from the relay client.
 */
import { createProvider, deleteProvider, getProviderSummary, listProviders, updateProvider } from './providers';
import { fetchQuota } from './relayClient';
import { awaitTask, segment } from './segment';
import { deleteTask, getTask, listTasks } from './tasks';
import { testProvider } from './testProvider';

export const mattingOperations = {
  listProviders,
  getProvider: getProviderSummary,
  createProvider,
  updateProvider,
  deleteProvider,
  testProvider,
  segment,
  awaitTask,
  listTasks,
  getTask,
  deleteTask,
  fetchCloudQuota: fetchQuota,
};
