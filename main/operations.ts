// Joins what the services offer to the pages: one object of functions for each namespace.
import { cloudOperations, llmOperations, modelOperations } from './agent/operations.js';
import { dataDirOperations, settingsOperations } from './core/operations.js';
import { getDeviceId } from './core/secrets.js';
import { preloadThumbnails } from './files/thumbnails.js';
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
  chat: conversationOperations,
  usage: usageOperations,
  promptPreset: promptPresetOperations,
  cloud: { getDeviceId, ...cloudOperations },
  dataDir: dataDirOperations,
  llm: llmOperations,
  model: modelOperations,
  settings: settingsOperations,
  imageGen: { preloadThumbnails },
};
export type Operations = typeof operations;
