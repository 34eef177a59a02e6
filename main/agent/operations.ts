import type { ChatSendRequest } from '../../common/chat.js';
import { withWindow } from '../../common/operations.js';
import { respondToolApproval } from './approvals.js';
import { sendMessage } from './chatTurn.js';
import {
  getCloudEmbeddingState,
  setCloudEmbeddingModels,
  setCloudModels,
  setCloudPermissions,
  setPreferredCloudEmbeddingModel,
} from './cloudAccount.js';
import { getCloudToken, setCloudToken } from './cloudLogin.js';
import { deleteMcpServer, getMcpServerStatus, startMcpServer, stopMcpServer } from './mcpProcesses.js';
import { createMcpServer, getMcpServer, listMcpServers, updateMcpServer } from './mcpServers.js';
import {
  createModelProvider,
  deleteModelProvider,
  getModelProvider,
  listModelProviders,
  updateModelProvider,
} from './modelProviders.js';
import { callLLMFromPage, cancelLLMFromPage } from './pageCalls.js';
import {
  createPromptSkillFromContent,
  deletePromptSkill,
  getPromptSkillContent,
  getSkillsDir,
  listPromptSkills,
  togglePromptSkill,
} from './promptSkills.js';
import { fetchRemoteModels } from './remoteModels.js';
import { cancelChat, isChatActive } from './runningTurns.js';
import { testSkill } from './scriptRunner.js';
import { installSkillFromUrl } from './skillInstaller.js';
import { searchMarketSkills } from './skillMarket.js';
import { skillPresets } from './skillPresets.js';
import { createSkill, deleteSkill, exportSkills, getSkill, importSkills, listSkills, updateSkill } from './skills.js';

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

export const mcpOperations = {
  list: listMcpServers,
  get: getMcpServer,
  create: createMcpServer,
  update: updateMcpServer,
  delete: deleteMcpServer,
  start: startMcpServer,
  stop: stopMcpServer,
  status: getMcpServerStatus,
};

export const skillOperations = {
  list: listSkills,
  get: getSkill,
  create: createSkill,
  update: updateSkill,
  delete: deleteSkill,
  presets: () => skillPresets,
  test: testSkill,
  export: exportSkills,
  import: importSkills,
};

export const promptSkillOperations = {
  list: listPromptSkills,
  getContent: getPromptSkillContent,
  toggle: togglePromptSkill,
  delete: deletePromptSkill,
  create: createPromptSkillFromContent,
  getDir: getSkillsDir,
  installFromUrl: installSkillFromUrl,
  searchMarket: (keyword: string) => searchMarketSkills(keyword),
};

export const llmOperations = {
  call: withWindow(callLLMFromPage),
  cancel: cancelLLMFromPage,
};

/** The part of `chat` that needs a model. */
export const chatTurnOperations = {
  sendMessage: withWindow((window, request: ChatSendRequest) => sendMessage(window, request)),
  cancel: cancelChat,
  isActive: isChatActive,
  respondToolApproval,
};
