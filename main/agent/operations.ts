import {
  getCloudEmbeddingState,
  setCloudEmbeddingModels,
  setCloudModels,
  setCloudPermissions,
  setPreferredCloudEmbeddingModel,
} from './cloudAccount.js';
import { getCloudToken, setCloudToken } from './cloudLogin.js';

export const cloudOperations = {
  setToken: setCloudToken,
  getToken: getCloudToken,
  setPermissions: setCloudPermissions,
  setModels: setCloudModels,
  setEmbeddingModels: setCloudEmbeddingModels,
  setPreferredEmbeddingModel: setPreferredCloudEmbeddingModel,
  getEmbeddingState: getCloudEmbeddingState,
};
