/*
 * Gathers the functions of the agent modules into objects that map an operation's name to the
 * function that carries it out. Most entries hand over the function itself, so arguments and
 * results pass unchanged; the few wrapped ones narrow or adapt the call. No state is kept here:
 * processes, records and folders belong to the modules behind the entries.
 */
import type { ChatSendRequest } from '#common/chat';
import { withWindow } from '#common/protocol/operations';
import { testSkill } from './function-skills/scriptRunner';
import { skillPresets } from './function-skills/skillPresets';
import {
  createSkill,
  deleteSkill,
  exportSkills,
  getSkill,
  importSkills,
  listSkills,
  updateSkill,
} from './function-skills/skills';
import {
  deleteMcpServer,
  editMcpServer,
  getMcpServerStatus,
  startMcpServer,
  stopMcpServer,
  untilMcpServerStarted,
} from './mcp/mcpProcesses';
import { createMcpServer, getMcpServer, listMcpServers } from './mcp/mcpServers';
import {
  createPromptSkillFromContent,
  deletePromptSkill,
  getPromptSkillContent,
  getSkillsDir,
  listPromptSkills,
  togglePromptSkill,
} from './prompt-skills/promptSkills';
import { installSkillFromUrl } from './prompt-skills/skillInstaller';
import { searchMarketSkills } from './prompt-skills/skillMarket';
import { repeatToolApprovals, respondToolApproval } from './tools/approvals';
import { sendMessage } from './turn/chatTurn';
import { cancelChat, getCanceledRequests, getRunningTurns, isChatActive } from './turn/runningTurns';

/**
 * Update and delete go through the process module, not straight to the records, since a running
 * server has to stop when its program changes or its record goes.
 */
export const mcpOperations = {
  list: listMcpServers,
  get: getMcpServer,
  create: createMcpServer,
  update: editMcpServer,
  delete: deleteMcpServer,
  start: startMcpServer,
  untilStarted: untilMcpServerStarted,
  stop: stopMcpServer,
  status: getMcpServerStatus,
};

export const skillOperations = {
  list: listSkills,
  get: getSkill,
  create: createSkill,
  update: updateSkill,
  delete: deleteSkill,
  // Hands out the shared value uncopied, so a caller in this process must not change it.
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
  // The search also takes market addresses as a second argument; passing the keyword alone keeps
  // them out of a caller's hands.
  searchMarket: (keyword: string) => searchMarketSkills(keyword),
};

/** The part of `chat` that needs a model. */
export const chatTurnOperations = {
  sendMessage: (request: ChatSendRequest) => sendMessage(request),
  cancel: cancelChat,
  isActive: isChatActive,
  getRunningTurns,
  getCanceledRequests,
  respondToolApproval,
  repeatToolApprovals: withWindow(repeatToolApprovals),
};
