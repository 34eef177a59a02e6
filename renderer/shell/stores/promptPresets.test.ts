/*
 * Runs the prompt preset store against a back end that answers from a table, to check loading by
 * type, what pickers are shown, and that the lists change only once the back end has agreed.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { usePromptPresetStore } from './promptPresets';

const category = (id: string, type: string) => ({ id, type, name: id });
const preset = (id: string, category_id: string, hidden = 0) => ({ id, category_id, hidden });

let answers: Record<string, unknown>;
let store: ReturnType<typeof usePromptPresetStore>;
beforeEach(() => {
  answers = {};
  const invoke = vi.fn(async (operation: string, ...args: unknown[]) => {
    // The key is the operation and its arguments joined by spaces, as in "listCategories chat". An
    // undefined type joins as nothing and the trim leaves "listCategories", while an object reads
    // "[object Object]".
    const answer = answers[[operation, ...args].join(' ').trim()];
    if (answer === undefined) throw new Error(`No test expected ${operation} ${args}`);
    return answer;
  });
  vi.stubGlobal('api', { promptPreset: { invoke } });
  setActivePinia(createPinia());
  store = usePromptPresetStore();
});

const ids = (list: { id: string }[]) => list.map(({ id }) => id);

test('each type is loaded on its own, and pickers see neither hidden presets nor empty categories', async () => {
  answers['listCategories chat'] = [category('c', 'chat')];
  answers['listPresets chat'] = [{ ...preset('c1', 'c'), type: 'chat' }];
  answers['listCategories persona'] = [category('p', 'persona'), category('q', 'persona'), category('r', 'persona')];
  answers['listPresets persona'] = [preset('p1', 'p'), preset('p2', 'p', 1), preset('q1', 'q', 1)].map((each) => ({
    ...each,
    type: 'persona',
  }));
  await store.fetchAll('chat');
  await store.fetchAll('persona');
  await store.fetchAll('chat');
  // The second load of chat takes c out and adds it again at the end, behind the persona
  // categories that stayed.
  expect(ids(store.categories)).toEqual(['p', 'q', 'r', 'c']);
  // p2 is hidden, q has only a hidden preset and r has none, which leaves p with p1.
  expect(store.visibleGrouped('persona').map(({ id, items }) => [id, ids(items)])).toEqual([['p', ['p1']]]);

  answers.listCategories = [category('c', 'chat')];
  answers.listPresets = [];
  await store.fetchAll();
  expect(ids(store.categories)).toEqual(['c']);
  expect(store.presets).toEqual([]);
});

test('what the back end has changed is changed here, and a refusal changes nothing', async () => {
  answers.listCategories = [category('a', 'chat'), category('b', 'chat')];
  answers.listPresets = [preset('1', 'a'), preset('2', 'b'), preset('3', 'b')];
  await store.fetchAll();

  // The table has no answer for this call yet, so it is rejected, which plays the refusal.
  await expect(store.deleteCategory('a')).rejects.toThrow();
  expect(store.categories).toHaveLength(2);
  answers['deleteCategory a'] = true;
  await store.deleteCategory('a');
  expect([ids(store.categories), ids(store.presets)]).toEqual([['b'], ['2', '3']]);

  answers['updatePreset 2 [object Object]'] = preset('2', 'b', 1);
  answers['updatePreset 3 [object Object]'] = null; // deleted in another window
  await store.updatePreset('2', { hidden: 1 });
  await store.updatePreset('3', { hidden: 1 });
  expect(store.presets).toEqual([preset('2', 'b', 1)]);
});
