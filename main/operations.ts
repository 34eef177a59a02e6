// Joins what the services offer to the pages: one object of functions for each namespace.
import { chatTurnOperations, mcpOperations, promptSkillOperations, skillOperations } from './agent/operations';
import { backupOperations } from './backup/operations';
import { canvasOperations } from './canvas/operations';
import { cloudOperations } from './cloud/operations';
import { isPackaged } from './core/installation/environment';
import { dataDirOperations, migrationOperations, settingsOperations } from './core/operations';
import {
  appOperations,
  clipboardOperations,
  dialogOperations,
  readFileBase64,
  shellOperations,
  windowOperations,
} from './files/operations';
import { preloadThumbnails } from './files/thumbnails';
import { galleryOperations } from './gallery/operations';
import { imageGenOperations } from './image/operations';
import { uploadInspiration } from './image/uploadInspiration';
import { knowledgeOperations, vectorizeOperations } from './knowledge/operations';
import { documentOperations } from './knowledge/reading/readingThread';
import { mattingOperations } from './matting/operations';
import { llmOperations, modelOperations } from './models/operations';
import { testVectorEndpoint } from './models/vectorProbe';
import {
  botOperations,
  conversationOperations,
  personaOperations,
  promptPresetOperations,
  usageOperations,
} from './records/operations';
import { creativeTemplateOperations, inspirationOperations } from './templates/operations';
import { sourceUpdaterOperations, updaterOperations } from './updates/operations';
import { cloudVideoOperations, videoGenOperations } from './video/operations';

/**
 * Spreads merge from left to right, so where two sources share a key the later one wins without an
 * error: in chat, an entry of documentOperations would replace one of the same name from
 * conversationOperations, and readFileBase64 would replace either. The updater is chosen once,
 * while this module loads, so isPackaged must be able to answer by then. Its type is a union of
 * both objects, so typed code can count only on what the two have in common.
 */
export const operations = {
  persona: personaOperations,
  bot: botOperations,
  chat: { ...conversationOperations, ...chatTurnOperations, ...documentOperations, readFileBase64 },
  knowledge: knowledgeOperations,
  vectorize: vectorizeOperations,
  usage: usageOperations,
  promptPreset: promptPresetOperations,
  cloud: cloudOperations,
  cloudInspiration: { upload: uploadInspiration },
  dataDir: dataDirOperations,
  migration: migrationOperations,
  llm: llmOperations,
  model: modelOperations,
  skill: skillOperations,
  mcp: mcpOperations,
  promptSkill: promptSkillOperations,
  settings: { ...settingsOperations, testVector: testVectorEndpoint },
  backup: backupOperations,
  gallery: galleryOperations,
  canvas: canvasOperations,
  imageGen: { ...imageGenOperations, ...inspirationOperations, preloadThumbnails },
  matting: mattingOperations,
  videoGen: videoGenOperations,
  cloudVideo: cloudVideoOperations,
  creativeTemplate: creativeTemplateOperations,
  clipboard: clipboardOperations,
  dialog: dialogOperations,
  shell: shellOperations,
  app: appOperations,
  window: windowOperations,
  updater: isPackaged() ? updaterOperations : sourceUpdaterOperations,
};
/**
 * Derived from the object itself, so a new entry or a changed signature reaches the type without a
 * second list to maintain. Renaming a key changes the type as well, and code typed by it stops
 * compiling until it follows. A type-only import of it loads none of the services.
 */
export type Operations = typeof operations;
