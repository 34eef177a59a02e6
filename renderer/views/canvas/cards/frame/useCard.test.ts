/*
 * Runs useCard without mounting a component and makes one save fail, to check that the text
 * survives until a workflow needs it.
 */
import { expect, test } from 'vitest';
import { createApp, effectScope } from 'vue';
import { runWorkflow } from '../../engine/runs';
import { heldModel, openTestProject } from '../../testing';
import { OPEN_PROJECT } from './cardContext';
import { useCard } from './useCard';

test('a text whose save failed stays on its card, and is stored before a run works with it', async () => {
  const { open, operations } = openTestProject({
    nodes: { words: ['textInput', { text: 'old' }], writer: ['aiText'] },
    edges: [['words', 'writer', 'input']],
  });
  const data = { nodeId: 'words', projectId: open.project.id, locked: false, nodeIndex: 1, text: 'old' };
  // runWithContext lets inject find the project that the app provides.
  const card = createApp({})
    .provide(OPEN_PROJECT, open)
    .runWithContext(() => effectScope().run(() => useCard({ data })));
  const { updateNode } = operations;
  operations.updateNode = () => Promise.reject(new Error('database is locked'));
  // A failed save resolves to false instead of rejecting, and read returns the new text although
  // the card's data still says "old".
  expect([await card?.save({ text: 'new' }), card?.read('text')]).toEqual([false, 'new']);

  // Saving works again from here, so the run can store the text.
  Object.assign(operations, { updateNode });
  const model = heldModel();
  const run = runWorkflow(open, model.services);
  await model.answer('new');
  expect((await run).ok).toBe(true);
});
