/*
 * Gathers the canvas functions into one object, whose keys name the operations. Most are entered
 * as they are, so their own parameters and results form the interface; the two that exchange files
 * go through `withWindow` first.
 */
import { withWindow } from '#common/protocol/operations';
import { createCharacter, deleteCharacter, listCharacters } from './characters';
import { deleteNode, deleteProject } from './deletion';
import { duplicateProject } from './duplication';
import { createEdge, deleteEdge, listEdges } from './edges';
import { exportProjectsToFile, importProjectsFromFile } from './exchange/dialogs';
import { openProjectImageDir } from './folders';
import { deleteNodeImage, saveNodeFrames, saveNodeImage, saveNodeVideo } from './nodeFiles';
import { createNode, getNode, listNodes, saveProjectState, updateNode, updateNodePositions } from './nodes';
import { createProject, getProject, listProjects, updateProject } from './projects';

/**
 * With the shorthand entries, renaming a function renames its operation too. `importProjects` here
 * is the import by dialog, not the function of that name in the exchange folder.
 */
export const canvasOperations = {
  listProjects,
  getProject,
  createProject,
  updateProject,
  deleteProject,
  duplicateProject,
  listNodes,
  getNode,
  createNode,
  updateNode,
  updateNodePositions,
  deleteNode,
  listEdges,
  createEdge,
  deleteEdge,
  saveProjectState,
  saveNodeImage,
  saveNodeVideo,
  saveNodeFrames,
  deleteNodeImage,
  listCharacters,
  createCharacter,
  deleteCharacter,
  openProjectImageDir,
  exportProjects: withWindow(exportProjectsToFile),
  importProjects: withWindow(importProjectsFromFile),
};
