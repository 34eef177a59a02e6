/*
 * Gathers the functions of the neighbouring modules into two tables, one for templates and one for
 * inspirations, and adds no logic of its own. Callers reach each function by its key in the table.
 */
import { createCategory, listCategories, updateCategory } from './categories';
import { fetchCloudCategories, fetchCloudTemplate, fetchCloudTemplates } from './cloudTemplates';
import { fetchOnlineInspirations, getInspiration, getInspirationCategories, listInspirations } from './inspirations';
import { renderTemplateById } from './rendering';
import {
  submitCreativeTemplate,
  syncCreativeTemplateSubmissionStatus,
  withdrawCreativeTemplateSubmission,
} from './submissions';
import {
  createTemplate,
  deleteCategory,
  deleteTemplate,
  getTemplate,
  importTemplateAsLocal,
  listTemplates,
  updateTemplate,
} from './templates';

/**
 * A key with its own name, such as list, stays the same when the function behind it is renamed; a
 * shorthand key changes along with its function.
 */
export const creativeTemplateOperations = {
  listCategories,
  createCategory,
  updateCategory,
  deleteCategory,
  list: listTemplates,
  get: getTemplate,
  create: createTemplate,
  update: updateTemplate,
  delete: deleteTemplate,
  importLocal: importTemplateAsLocal,
  render: renderTemplateById,
  cloudCategories: fetchCloudCategories,
  cloudList: fetchCloudTemplates,
  cloudGet: fetchCloudTemplate,
  submitToCloud: submitCreativeTemplate,
  syncSubmissionStatus: syncCreativeTemplateSubmissionStatus,
  withdrawSubmission: withdrawCreativeTemplateSubmission,
};

/**
 * Shorthand throughout, so renaming a function here also renames the operation.
 */
export const inspirationOperations = {
  listInspirations,
  getInspiration,
  fetchOnlineInspirations,
  getInspirationCategories,
};
