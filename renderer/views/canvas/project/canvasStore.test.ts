/*
 * Tests how the canvas store loads, holds, changes and deletes projects, above all while a run or
 * an image order is still going on. Each test starts with a fresh Pinia and a fresh test back end,
 * puts projects into that back end and loads them through the store. Held models and promises that
 * the test settles itself fix the moment at which an answer arrives, so that loads, writes and
 * deletions can be placed in between.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import type { NodeData } from '#common/records/canvas';
import { anyRunning } from '#shell/stores/workflowRun';
import { runWorkflow } from '../engine/runs';
import { heldModel, startTestBackEnd } from '../testing';
import { useCanvasStore } from './canvasStore';
import type { OpenProject } from './openProject';

let backEnd: ReturnType<typeof startTestBackEnd>;
let store: ReturnType<typeof useCanvasStore>;
const load = async (id: string) => (await store.loadProject(id)) as OpenProject;

beforeEach(() => {
  setActivePinia(createPinia());
  backEnd = startTestBackEnd();
  store = useCanvasStore();
});

/**
 * `second` gets its input only from `first`, so a call for it shows that the run has gone on past
 * `first`.
 */
const addChain = () =>
  backEnd.add({
    nodes: { text: ['textInput', { text: '猫' }], first: ['aiText'], second: ['aiText'] },
    edges: [
      ['text', 'first', 'input'],
      ['first', 'second', 'input'],
    ],
  });

test('nodes that a closed window left running or blocked can be run again, unless their order goes on', async () => {
  const statuses = ['running', 'blocked', 'error'] as const;
  const nodes = Object.fromEntries(
    statuses.map((status) => [status, ['aiText', { status, error: '原因' }] as [string, NodeData]]),
  );
  // The `order_id` is what sets this node apart from the plain running one, which is reset.
  const ordered = { status: 'running', order_id: 'o' } as const;
  let endOrder = (_: null) => {};
  // Takes the place of the back end from `beforeEach`. Its image calls stay open until `endOrder`
  // is called, so the order counts as going on.
  backEnd = startTestBackEnd({ imageGen: { invoke: () => new Promise((resolve) => (endOrder = resolve)) } });
  const open = await load(backEnd.add({ nodes: { ...nodes, ordered: ['text2img', ordered] } }));
  const expected = [
    { status: 'idle', error: '' },
    { status: 'idle', error: '' },
    { status: 'error', error: '原因' },
    ordered,
  ];
  expect(open.nodes.map(({ data }) => data)).toEqual(expected);
  // The reset must reach the back end too, not just the open project.
  expect([...statuses, 'ordered'].map(backEnd.stored)).toEqual(expected);
  // Ends the order and waits for that to show, so that no wait is left over for the next test.
  endOrder(null);
  await expect.poll(() => anyRunning.value).toBe(false);
});

test('a card that had given up its order waits again when the back end fetches it, also in a project that was held', async () => {
  let endOrder = (_: null) => {};
  backEnd = startTestBackEnd({ imageGen: { invoke: () => new Promise((resolve) => (endOrder = resolve)) } });
  const id = backEnd.add({ nodes: { a: ['text2img', { status: 'error', order_id: 'o' }] } });
  // The hold keeps this project open, so the next load meets one that is already there.
  const release = (await load(id)).hold();
  // Writes past the store, straight to the back end, so the open project can learn of it only
  // through the next load.
  await api.canvas.invoke('updateNode', 'a', { data: { status: 'running', order_id: 'o' } });
  expect((await load(id)).getNode('a')?.data.status).toBe('running');
  expect(anyRunning.value).toBe(true);
  endOrder(null);
  await expect.poll(() => backEnd.stored('a')?.status).toBe('idle');
  release();
});

test('a load that fails, finds nothing or is overtaken changes nothing', async () => {
  const [slow, quick] = [addChain(), backEnd.add({ nodes: {} })];
  // All three start together, and only the last one requested may answer with a project. The
  // earlier load of `quick` gives nothing either, though it asks for the same project.
  const loads = await Promise.all([store.loadProject(slow), store.loadProject(quick), store.loadProject(quick)]);
  expect(loads.map((open) => open?.project.id)).toEqual([undefined, undefined, quick]);
  expect(await store.loadProject('none')).toBeUndefined();
  backEnd.operations.listEdges = () => Promise.reject(new Error('坏了'));
  await expect(store.loadProject(slow)).rejects.toThrow('坏了');
  expect(store.currentProject?.id).toBe(quick);
});

test('a run keeps its own project, live, while another one is shown', async () => {
  // The held model answers a text with "!" added: `first` turns 猫 into 猫!, and `second` turns that
  // into 猫!!.
  const id = addChain();
  const model = heldModel();
  const callModel = vi.fn(model.services.callModel);
  const run = runWorkflow(await load(id), { ...model.services, callModel });
  await model.called('猫');
  await load(backEnd.add({ project: { text_model_id: 'foreign' }, nodes: {} }));
  // Changed while the call for `first` is still held, so only the call for `second` can pick it
  // up.
  await store.updateProject(id, { text_model_id: 'changed' });
  await model.answer('猫');
  await model.called('猫!');

  // The run began before this load, yet its later writes must show in the project that the load
  // returns.
  const again = await load(id);
  expect(again.getNode('second')?.data.status).toBe('running');
  await model.answer('猫!');
  await run;
  expect(again.getNode('second')?.data.result).toBe('猫!!');
  // The model is read anew for each call: the first has the old one, the second the changed one.
  // `foreign`, from the project on show, never appears.
  expect(callModel.mock.calls.map(([{ modelId }]) => modelId)).toEqual(['writer', 'changed']);
});

test('nothing more of a deleted project starts', async () => {
  const id = addChain();
  const model = heldModel();
  const open = await load(id);
  const run = runWorkflow(open, model.services);
  await model.called('猫');
  // Shows another project first, so the deleted one is kept only by its run.
  await load(backEnd.add({ nodes: {} }));
  await store.deleteProject(id);
  // A late write to a deleted project must neither fail nor bring the project back.
  await open.patchNodeData('first', { result: '迟到' });
  expect(await store.loadProject(id)).toBeUndefined();
  await model.answer('猫');
  await run;
  // The answer for `first` still arrives, but `second` is never asked with 猫!.
  expect(model.asked()).toEqual(['猫']);
});

test('writes to a node add up, store no view keys, and are left out when they change nothing', async () => {
  const open = await load(
    backEnd.add({ nodes: { a: ['aiText', { text: '旧', system_prompt: '', locked: true } as NodeData] } }),
  );
  // Loading has made calls of its own, which must not count below.
  backEnd.invoke.mockClear();
  // The text is the same and there is no `result` to remove, so nothing is sent.
  await open.patchNodeData('a', { text: '旧' }, ['result']);
  expect(backEnd.invoke).not.toHaveBeenCalled();

  // Fails just the first of the three writes that follow.
  backEnd.invoke.mockRejectedValueOnce(new Error('磁盘已满'));
  const writes = await Promise.allSettled([
    open.patchNodeData('a', { text: '丢了' }),
    open.patchNodeData('a', { result: '新' }),
    open.patchNodeData('a', { status: 'done' }, ['system_prompt']),
  ]);
  expect(writes.map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
  // The failed text is not carried along by the later writes, so 旧 stays. `system_prompt` was
  // removed by name, and `locked` is not stored although the node came with it.
  expect(backEnd.stored('a')).toEqual({ text: '旧', result: '新', status: 'done' });
});
