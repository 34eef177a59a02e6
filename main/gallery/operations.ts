import { addToCreation } from './archive';
import { createCategory, deleteCategory, getCategory, listCategories, updateCategory } from './categories';
import { addFolder, sync } from './folders';
import { addFile, getCategoryItemCount, getItem, listItemsPaged, removeByFilePath, removeItems } from './items';
import { addFromDataUri } from './uploads';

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
