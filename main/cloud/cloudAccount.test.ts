/*
 * Checks how pushed rights and model lists turn into answers about the signed-in account. The
 * state lives in the modules and carries over from one test to the next, so each test first sets
 * the rights, models or login it depends on.
 */
import { expect, test } from 'vitest';
import type { CloudModel } from '#common/cloud/account';
import {
  getAllowCustomEmbedding,
  getCloudEmbeddingState,
  requireCustomMattingProvider,
  requireCustomProvider,
  resolveCloudModelId,
  setCloudEmbeddingModels,
  setCloudModels,
  setCloudPermissions,
  setPreferredCloudEmbeddingModel,
} from './cloudAccount';
import { setCloudToken } from './cloudLogin';

const model = (id: number, model_id: string, provider_name: string, type: CloudModel['type'] = 'chat'): CloudModel => ({
  id,
  model_id,
  name: model_id,
  type,
  provider_name,
  provider_type: 'openai',
});

test('a model key names the exact cloud record, or none where it could mean several', () => {
  setCloudModels([
    model(1, 'a', 'X'),
    model(2, 'a', 'Y'),
    model(3, 'b', 'X'),
    model(4, 'a', 'Z#@1'),
    model(5, 'c', 'X', 'image'),
    model(6, 'a', 'X', 'vision'),
    model(7, 'd', 'X', 'vision'),
  ]);
  const ids = (keys: string[]) => keys.map((key) => resolveCloudModelId(key, 'chat', 'vision').cloudModelId);
  // A provider name may itself contain "#@", as for record 4. A bare 'a' fits three chat models
  // and so names none; its vision record is not considered because chat has matched. 'd' has no
  // chat model and falls through to vision, while 'c' exists only as an image model.
  expect(ids(['a#@Y', 'a#@Z#@1', 'a#@W', 'a', 'b', 'c', 'd'])).toEqual([2, 4, undefined, undefined, 3, undefined, 7]);
  expect(resolveCloudModelId('a#@Y').pureModelId).toBe('a');
});

test('rights merge key by key; the preferred embedding model counts only while it is offered', () => {
  setCloudPermissions({ allow_custom_provider: true });
  requireCustomProvider();
  // Never set here: the value comes from the defaults, which a partial push leaves in place.
  expect(getAllowCustomEmbedding()).toBe(true);
  setCloudEmbeddingModels([
    { id: 1, model_id: 'e1', name: 'E1' },
    { id: 2, model_id: 'e2', name: 'E2' },
  ]);
  setPreferredCloudEmbeddingModel('e2');
  expect(getCloudEmbeddingState()).toMatchObject({ preferred: 'e2', active: 'e2' });
  // The preference is kept as given, but the first offered model is used instead.
  setPreferredCloudEmbeddingModel('gone');
  expect(getCloudEmbeddingState()).toMatchObject({ preferred: 'gone', active: 'e1' });
});

test('a missing right is the admin’s doing only once the rights of this login are known', () => {
  // The second round shows that after a sign-out the next login starts with unknown rights again.
  for (const token of ['first', 'second']) {
    setCloudPermissions({ allow_custom_provider: false }); // as a sign-out leaves them
    setCloudToken(token);
    expect(requireCustomProvider).toThrow('无法连接云端');
    expect(requireCustomMattingProvider).toThrow('无法连接云端');
    // The same rights as before, but now recorded for the current token, so the refusal itself
    // comes through.
    setCloudPermissions({ allow_custom_provider: false });
    expect(requireCustomProvider).toThrow('disabled by admin');
    setCloudToken(null);
  }
});
