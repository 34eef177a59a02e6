/*
 * Gathers the functions for sessions, generations, edited pictures and removal in one table, under
 * the names by which they are called as operations. Nearly all entries are the functions
 * themselves, so a change to the parameters or the answer of one of them changes the operation
 * too.
 */
import { withWindow } from '#common/protocol/operations';
import type { GenerateImagesOptions } from '#common/records/imageGeneration';
import { getAbsolutePath } from '#main/files/paths';
import { saveEditedImage, saveLocalEdited } from './editedImages';
import { generateImages } from './generateImages';
import {
  countFailedGenerations,
  getGeneration,
  listAllGenerations,
  listGenerations,
  listRecentGenerations,
} from './generations';
import { clearFailedGenerations, deleteGeneration, deleteGenerations } from './removal';
import {
  createImageSession,
  deleteImageSession,
  getImageSession,
  listImageSessions,
  updateImageSession,
} from './sessions';
import { awaitGeneration, repeatImageProgress } from './underWay';

export const imageGenOperations = {
  listSessions: listImageSessions,
  getSession: getImageSession,
  createSession: createImageSession,
  updateSession: updateImageSession,
  deleteSession: deleteImageSession,
  listGenerations,
  listRecentGenerations,
  listAllGenerations,
  getGeneration,
  // Wrapped so that only the options get through: generateImages also takes its timing as a second
  // argument, which is no part of the operation.
  generate: (options: GenerateImagesOptions) => generateImages(options),
  awaitGeneration,
  repeatProgress: withWindow(repeatImageProgress),
  deleteGeneration,
  deleteGenerations,
  countFailedGenerations,
  clearFailedGenerations,
  saveEditedImage,
  saveLocalEdited,
  getAbsolutePath,
};
