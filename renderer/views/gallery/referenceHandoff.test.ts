/*
 * Checks both ways in which a picture reaches image generation: through `sessionStorage` with a
 * mark in the query, or through the handoff store without one. The stubs stand in for the storage
 * and for the back end that reads files.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import { useHandoffStore } from '#shell/stores/handoff';
import { handOverAsReference } from './referenceHandoff';

test('a reference goes through the short-lived storage, or by hand when that refuses it', async () => {
  setActivePinia(createPinia());
  const stored = new Map<string, string>();
  vi.stubGlobal('sessionStorage', {
    setItem(key: string, value: string) {
      // Refuses by length, as a full storage would: the first picture makes 31 characters of JSON,
      // the second exceeds 100 by its prefix.
      if (value.length > 100) throw new DOMException('full', 'QuotaExceededError');
      stored.set(key, value);
    },
  });
  const texts: Record<string, string> = { '/a.JPG': 'AAAA', '/b.gif': 'B'.repeat(100), '/empty.png': '' };
  vi.stubGlobal('api', { chat: { invoke: async (_operation: string, path: string) => texts[path] } });

  expect(await handOverAsReference('/a.JPG')).toEqual({ path: '/image-gen', query: { hasRefImages: '1' } });
  expect(JSON.parse(stored.get('imageGen:refImages') ?? '')).toEqual(['data:image/jpeg;base64,AAAA']);
  // The storage took the picture, so nothing may be left in the store as well.
  expect(useHandoffStore().consume('imageGen')).toBeNull();

  expect(await handOverAsReference('/b.gif')).toEqual({ path: '/image-gen', query: {} });
  // An extension outside the type table, such as gif, is labelled png.
  expect(useHandoffStore().consume('imageGen')).toEqual({ refImages: [`data:image/png;base64,${'B'.repeat(100)}`] });
  expect(await handOverAsReference('/empty.png')).toBeUndefined();
});
