// What the address asks the editor to open.
import type { LocationQuery } from 'vue-router';
import type { ImageGeneration } from '#common/records/imageGeneration';

/** The id of a file that has no record yet */
export const LOCAL_ID = '_local';

export type EditedRecord = Pick<
  ImageGeneration,
  'id' | 'prompt' | 'model_provider_id' | 'model_id' | 'size' | 'quality' | 'result_path'
>;

/** A key that is repeated counts as absent. */
export function textIn(query: LocationQuery, key: string) {
  const value = query[key];
  return typeof value === 'string' ? value : '';
}

/** Nothing when there is no picture to open. */
export async function findRecord(id: string, query: LocationQuery): Promise<EditedRecord | undefined> {
  const local = { id, prompt: '', model_provider_id: '', model_id: '', size: '1:1', quality: 'auto' };
  const record =
    id === LOCAL_ID ? { ...local, result_path: textIn(query, 'path') } : await api.imageGen.invoke('getGeneration', id);
  return record?.result_path ? record : undefined;
}
