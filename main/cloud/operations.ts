/*
 * Gathers functions of the login, the account and the device id under the names of one object,
 * without logic of its own; `setToken` without a value thus signs out.
 */
import { getDeviceId } from '#main/core/secrets';
import {
  getCloudEmbeddingState,
  setCloudEmbeddingModels,
  setCloudModels,
  setCloudPermissions,
  setPreferredCloudEmbeddingModel,
} from './cloudAccount';
import { getCloudToken, setCloudToken } from './cloudLogin';

export const cloudOperations = {
  getDeviceId,
  setToken: setCloudToken,
  getToken: getCloudToken,
  setPermissions: setCloudPermissions,
  setModels: setCloudModels,
  setEmbeddingModels: setCloudEmbeddingModels,
  setPreferredEmbeddingModel: setPreferredCloudEmbeddingModel,
  getEmbeddingState: getCloudEmbeddingState,
};
