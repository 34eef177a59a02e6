/*
 * Tests the usage hints against a fake settings store that holds a single text. Importing the
 * module afresh stands for a restart: its memory is gone, while `stored` remains.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';

let stored: string | null;
beforeEach(() => {
  vi.resetModules(); // the hints are loaded once for the life of the pages
  setActivePinia(createPinia());
  // Both operations answer with the current text; a `set` replaces it first.
  const invoke = async (operation: string, _key: string, value: string) => {
    if (operation === 'set') stored = value;
    return stored;
  };
  vi.stubGlobal('api', { settings: { invoke } });
});
const load = () => import('./modelUsageHints');

test('the last twenty models of a capability are kept, the latest first, over a restart', async () => {
  stored = null;
  const { getHintsSync, recordUsage } = await load();
  for (let number = 1; number <= 21; number++) await recordUsage('chat', 'own', `m${number}`);
  // `a::b` contains the separator itself and must come back whole. `m21` is already in the list,
  // so it moves to the front without a second entry.
  await Promise.all([recordUsage('chat', 'own', 'a::b'), recordUsage('chat', 'own', 'm21')]);
  // An empty provider id is ignored, so `m1` does not return to the list.
  await recordUsage('chat', '', 'm1');
  expect(getHintsSync('chat', 'own').slice(0, 3)).toEqual(['m21', 'a::b', 'm20']);
  expect(getHintsSync('chat', 'own')).toHaveLength(20);
  expect(getHintsSync('image', 'own')).toEqual([]);

  vi.resetModules();
  const restarted = await load();
  expect(restarted.getHintsSync('chat', 'own')).toEqual([]);
  await restarted.warmHintsCache();
  expect(restarted.getHintsSync('chat', 'own').slice(0, 2)).toEqual(['m21', 'a::b']);
});

test.each(['{ broken', '[]', 'null', '{"chat":5}', '{"chat":[5]}'])('a stored %s counts as no hints', async (text) => {
  stored = text;
  const { getHintsSync, recordUsage, warmHintsCache } = await load();
  await warmHintsCache();
  expect(getHintsSync('chat', 'own')).toEqual([]);
  await recordUsage('chat', 'own', 'm');
  // The unusable content is replaced by the first new record.
  expect(JSON.parse(stored)).toEqual({ chat: ['own::m'] });
});
