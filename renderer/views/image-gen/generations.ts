// What the history and the creations know of a generation.

import { ref } from 'vue';
import { storedFileUrl } from '#common/localFile';
import { clamp, pageCount } from '#common/numbers';
import type { ListedGeneration } from '#common/records/imageGeneration';
import { useModelStore } from '#shell/stores/models';

export const PAGE_SIZE = 25;

export const isFinished = ({ status, result_path }: ListedGeneration) => status === 'done' && result_path !== '';
export const isInFlight = ({ status }: ListedGeneration) => status === 'generating' || status === 'pending';

export const modelLabelOf = (item: ListedGeneration) =>
  useModelStore().formatModelLabel(item.model_provider_id, item.model_id);

export const editorAddress = (id: string) => `/image-edit/${id}`;

/** The page to show in place of one that deletions have emptied */
export const nearestPage = (page: number, total: number) => clamp(page, 1, pageCount(total, PAGE_SIZE));

export const listGenerations = (page: number, search?: string, startDate?: string, endDate?: string) =>
  api.imageGen.invoke('listAllGenerations', page, PAGE_SIZE, search, startDate, endDate);

// A second edit is saved under the name of the first, and the browser never asks twice for one address.
const edits = ref(0);

/** Puts an edit in the place of a generation's picture. */
export async function saveEdit(id: string, picture: string) {
  const edited = await api.imageGen.invoke('saveEditedImage', id, picture);
  edits.value += 1;
  return edited;
}

export const fullSizeUrl = (path: string) => storedFileUrl(path, path.includes('_edited.') ? { v: edits.value } : {});

export const openFolder = (path: string) => void api.shell.showItemInFolder(path);
