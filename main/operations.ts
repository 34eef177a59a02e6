// Joins what the services offer to the pages: one object of functions for each namespace.
import {
  chatTurnOperations,
  cloudOperations,
  llmOperations,
  mcpOperations,
  modelOperations,
  promptSkillOperations,
  skillOperations,
} from './agent/operations.js';
import { isPackaged } from './core/environment.js';
import { dataDirOperations, migrationOperations, settingsOperations } from './core/operations.js';
import { getDeviceId } from './core/secrets.js';
import { updaterOperations } from './core/updates.js';
import {
  appOperations,
  clipboardOperations,
  dialogOperations,
  readFileBase64,
  shellOperations,
  windowOperations,
} from './files/operations.js';
import { preloadThumbnails } from './files/thumbnails.js';
import { galleryOperations } from './gallery/operations.js';
import { documentOperations } from './knowledge/documentParser.js';
import {
  botOperations,
  conversationOperations,
  personaOperations,
  promptPresetOperations,
  usageOperations,
} from './records/operations.js';

export const operations = {
  persona: personaOperations,
  bot: botOperations,
  chat: { ...conversationOperations, ...chatTurnOperations, ...documentOperations, readFileBase64 },
  usage: usageOperations,
  promptPreset: promptPresetOperations,
  cloud: { getDeviceId, ...cloudOperations },
  dataDir: dataDirOperations,
  migration: migrationOperations,
  llm: llmOperations,
  model: modelOperations,
  skill: skillOperations,
  mcp: mcpOperations,
  promptSkill: promptSkillOperations,
  settings: settingsOperations,
  gallery: galleryOperations,
  imageGen: { preloadThumbnails },
  clipboard: clipboardOperations,
  dialog: dialogOperations,
  shell: shellOperations,
  app: appOperations,
  window: windowOperations,
  updater: isPackaged() ? updaterOperations : ({} as typeof updaterOperations), // a development run has nothing to update
};
export type Operations = typeof operations;
