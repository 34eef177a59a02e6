import { addToCreation } from './archive.js';
import { createCategory, deleteCategory, getCategory, listCategories, updateCategory } from './categories.js';
import { addFolder, sync } from './folders.js';
import { addFile, getCategoryItemCount, getItem, listItemsPaged, removeByFilePath, removeItems } from './items.js';
import { addFromDataUri } from './uploads.js';

export const galleryOperations = {
  listCategories,
  getCategory,
  createCategory,
  updateCategory,
  deleteCategory,
  getCategoryItemCount,
  listItemsPaged,
  getItem,
  addFile,
  addFromDataUri,
  addFolder,
  removeItems,
  removeByFilePath,
  sync,
  addToCreation,
};
