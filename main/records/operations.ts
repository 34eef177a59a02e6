/*
 * Gathers the functions of the record modules into plain objects, one for each area, under the
 * names by which callers reach them. Apart from one wrapper, the entries are the functions
 * themselves, so their arguments, results and errors pass through unchanged. Renaming a key
 * therefore changes what callers must ask for, while the function behind it may keep its name.
 */
import { createBot, deleteBot, getBot, listBots, updateBot } from './bots';
import {
  createConversation,
  deleteConversation,
  getConversation,
  listConversations,
  updateConversationImageModel,
  updateConversationModel,
  updateConversationTitle,
} from './conversations';
import { getMessages, getNewestMessages } from './messages';
import { createPersona, deletePersona, getPersona, listPersonas, updatePersona } from './personas';
import {
  createCategory,
  createPreset,
  deleteCategory,
  deletePreset,
  listCategories,
  listPresets,
  listPresetsByCategory,
  updateCategory,
  updatePreset,
} from './promptPresets';
import { clearUsageStats, getAllUsageStats, getProviderUsageStats } from './usage';

export const personaOperations = {
  list: listPersonas,
  get: getPersona,
  create: createPersona,
  update: updatePersona,
  delete: deletePersona,
};

export const botOperations = {
  list: listBots,
  get: getBot,
  create: createBot,
  update: updateBot,
  delete: deleteBot,
};

/** The part of `chat` that needs no model. */
export const conversationOperations = {
  listConversations,
  getConversation,
  createConversation,
  updateTitle: updateConversationTitle,
  updateConversationModel,
  updateConversationImageModel,
  deleteConversation,
  getMessages,
  // Passes on exactly these two arguments, whatever else a caller hands over.
  getNewestMessages: (conversationId: string, limit: number) => getNewestMessages(conversationId, limit),
};

/**
 * clear without an id, or with an empty one, deletes the usage of all services; getProvider gives
 * null for an id that is not among the stored providers.
 */
export const usageOperations = {
  getAll: getAllUsageStats,
  getProvider: getProviderUsageStats,
  clear: clearUsageStats,
};

/**
 * delete works differently by level: deletePreset refuses built-in presets, while deleteCategory
 * takes them along.
 */
export const promptPresetOperations = {
  listCategories,
  createCategory,
  updateCategory,
  deleteCategory,
  listPresets,
  listByCategory: listPresetsByCategory,
  createPreset,
  updatePreset,
  deletePreset,
};
