import { withWindow } from '#common/protocol/operations';
import { cloneCharacters, createCharacter, deleteCharacter, listCharacters } from './characters';
import { deleteNode, deleteProject } from './deletion';
import { createEdge, deleteEdge, listEdges } from './edges';
import { exportProjectsToFile, importProjectsFromFile } from './exchange/dialogs';
import { openProjectImageDir } from './folders';
import { deleteNodeImage, saveNodeFrames, saveNodeImage, saveNodeVideo } from './nodeFiles';
import { createNode, getNode, listNodes, saveProjectState, updateNode, updateNodePositions } from './nodes';
import { createProject, getProject, listProjects, updateProject } from './projects';

export const canvasOperations = {
  listProjects,
  getProject,
  createProject,
  updateProject,
  deleteProject,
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
  cloneCharacters,
  openProjectImageDir,
  exportProjects: withWindow(exportProjectsToFile),
  importProjects: withWindow(importProjectsFromFile),
};
