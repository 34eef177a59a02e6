/*
 * Runs whole projects and single nodes against a test project and a model whose answers the test
 * releases one by one. Holding an answer back keeps a node in flight, so a test can look at what
 * has started, stop the run, break the store or delete things at that very moment. The results are
 * then checked in the stored nodes, in the list of texts the model was asked, and in the run
 * state. That state is shared by all projects, which is why several tests end by checking that
 * nothing is left running.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import * as token from '#shell/cloud/token';
import { anyRunning, cancelWorkflow } from '#shell/stores/workflowRun';
import { fakeServices, heldModel, openTestProject, type TestLayout } from '../testing';
import { executeSingleNode, runWorkflow } from './runs';

/** For each name a text of that name, which feeds an AI-text node with that id */
function branches(names: string, concurrency: number): Required<TestLayout> {
  // The texts are filled in, so a run counts them as done from the start and they take no place.
  // Only the AI-text nodes compete for the concurrency.
  const layout: Required<TestLayout> = { project: { concurrency }, nodes: {}, edges: [] };
  for (const name of names) {
    Object.assign(layout.nodes, { [`text-${name}`]: ['textInput', { text: name }], [name]: ['aiText'] });
    layout.edges.push([`text-${name}`, name, 'input']);
  }
  return layout;
}

/**
 * Changes the layout it is given and returns the same one, so that calls can be nested into a
 * chain.
 */
function behind(layout: Required<TestLayout>, source: string, id: string) {
  layout.nodes[id] = ['aiText'];
  layout.edges.push([source, id, 'input']);
  return layout;
}

// The plan is checked as a whole before any node starts, so one message names the gaps of several
// nodes. In the last case "foreign" is not part of the circle but hangs on it, and is listed too.
test.each<TestLayout & { message: string }>([
  { nodes: {}, message: '没有可执行的节点' },
  {
    nodes: { a: ['aiText'], b: ['img2img'] },
    message: 'AI 文本 节点缺少必需输入：input; 图生图 节点缺少必需输入：image-input',
  },
  {
    nodes: { a: ['aiText'], b: ['aiText'], c: ['foreign'] },
    edges: [
      ['a', 'b', 'input'],
      ['b', 'a', 'input'],
      ['b', 'c', 'input'],
    ],
    message: '检测到循环依赖：AI 文本、AI 文本、foreign',
  },
])('"$message" refuses a run before anything is written', async ({ message, ...layout }) => {
  const { open, invoke } = openTestProject(layout);
  expect(await runWorkflow(open, fakeServices())).toEqual({ ok: false, message });
  expect(invoke).not.toHaveBeenCalled();
  expect(anyRunning.value).toBe(false);
});

test('a node starts as soon as its input is there and a place is free', async () => {
  const { open, stored } = openTestProject(behind(branches('abc', 2), 'b', 'd'));
  const model = heldModel();
  const run = runWorkflow(open, model.services);
  await model.called('b');
  // One more turn of the event loop, in which a third node would show up if the limit of 2 did not
  // hold.
  await setImmediate();
  expect(model.asked()).toEqual(['a', 'b']);
  for (const text of ['b', 'c', 'b!', 'a']) await model.answer(text); // "a" holds its place all the while
  expect(await run).toEqual({ ok: true, message: '7 个节点完成' });
  expect(stored('d')).toMatchObject({ status: 'done', text: 'b!', result: 'b!!' });
});

test('what hangs on a failure or on an empty text is blocked, and other branches go on', async () => {
  // A concurrency of 0 counts as 1, so the nodes run one at a time. Of the eight nodes, the three
  // texts and "b" get done, "a" fails, and "c", "d" and "e" are blocked.
  const layout = behind(behind(branches('abc', 0), 'a', 'd'), 'd', 'e');
  layout.nodes['text-c'] = ['textInput', { text: '' }];
  const { open, stored } = openTestProject(layout);
  const model = heldModel();
  const run = runWorkflow(open, model.services);
  await model.fail('a', '余额不足');
  await model.answer('b');
  expect(await run).toEqual({ ok: false, message: '4 个完成，1 个失败，3 个阻塞' });
  // The two blocks come about differently. "c" is launched once its empty text is done, and then
  // found to lack its input; "e" is passed over by the scheduler because "d" before it was already
  // blocked.
  expect(['a', 'c', 'e'].map(stored)).toEqual([
    { status: 'error', error: '余额不足' },
    { status: 'blocked', error: '缺少必需输入：input' },
    { status: 'blocked', error: '上游节点执行失败' },
  ]);
});

test('after a stop nothing more starts, and what has started finishes', async () => {
  const { open, stored } = openTestProject(branches('abc', 2));
  const model = heldModel();
  const run = runWorkflow(open, model.services);
  await model.called('b');
  expect(cancelWorkflow()).toBe(true);
  await model.answer('a');
  // The scheduler wakes only when a node settles, so "c" is not marked as skipped until "a" has
  // answered. "b" is still in flight then. Skipped nodes do not count against the run: three
  // texts, "a" and "b" make the 5.
  await expect.poll(() => stored('c')).toEqual({ status: 'skipped', error: '已取消' });
  await model.answer('b');
  expect(await run).toEqual({ ok: true, message: '5 个节点完成' });
  expect([model.asked(), stored('b')?.result, cancelWorkflow()]).toEqual([['a', 'b'], 'b!', false]);
});

test('a run whose store fails ends with the reason, but not before what was paid for has arrived', async () => {
  const { open, operations, stored } = openTestProject(branches('abc', 2));
  const model = heldModel();
  const run = runWorkflow(open, model.services);
  await model.called('b');
  // Replaced only now that both nodes are at work. The write of the result of "a" fails, and so
  // does the write of that error, which is what makes the launch itself fail and ends the run.
  const updateNode = operations.updateNode as (id: string, changes: object) => unknown;
  operations.updateNode = (id: string, changes: object) =>
    id === 'a' ? Promise.reject(new Error('磁盘已满')) : updateNode(id, changes);
  await model.answer('a');
  await setImmediate();
  // The failure is known by now, but the scheduler waits for "b" before it passes the error on.
  // "c" is never asked.
  expect(anyRunning.value).toBe(true);
  await model.answer('b');
  expect(await run).toEqual({ ok: false, message: '磁盘已满' });
  expect([stored('b')?.result, model.asked()]).toEqual(['b!', ['a', 'b']]);
});

test('single nodes run side by side but not beside a whole run, and keep what is changed meanwhile', async () => {
  const { open, stored } = openTestProject(behind(branches('ab', 1), 'a', 'c'));
  const model = heldModel();
  // "a" has no result yet. A single run reports the missing input as an error, where a whole run
  // would mark the node as blocked.
  await executeSingleNode(open, 'c', model.services);
  expect(stored('c')).toEqual({ status: 'error', error: '缺少必需输入：input' });

  // Both are asked although the project's concurrency is 1, since that limit applies to whole runs
  // only. Each id is registered before the first wait, so the second press on "a" returns at once.
  const runs = ['a', 'b'].map((id) => executeSingleNode(open, id, model.services));
  await executeSingleNode(open, 'a', model.services); // runs already
  expect(await runWorkflow(open, model.services)).toEqual({ ok: false, message: '有节点正在单独执行，请稍候' });
  await model.called('a');
  // The prompt is changed while the answer for "a" comes in. Both must survive, so a run may write
  // only its own fields and not the node as it was at the start.
  await Promise.all([model.answer('a'), open.patchNodeData('a', { system_prompt: '简短' }), model.answer('b', '')]);
  await Promise.all(runs);
  expect(stored('a')).toMatchObject({ status: 'done', result: 'a!', system_prompt: '简短' });
  expect([stored('b')?.result, anyRunning.value]).toEqual(['b', false]);
});

test('a node or project that is deleted while it works holds up no other run', async () => {
  const { open } = openTestProject(branches('ab', 1));
  const { open: other } = openTestProject(branches('c', 1));
  const { open: third } = openTestProject(branches('d', 1));
  const model = heldModel();
  const singles = [executeSingleNode(open, 'a', model.services), executeSingleNode(third, 'd', model.services)];
  await Promise.all([model.called('a'), model.called('d')]);
  // Neither model call has been answered. Deleting the node or emptying its project must by itself
  // release the single run, or the whole run below would be refused.
  await open.removeNode('a');
  third.empty();
  const run = runWorkflow(open, model.services);
  await model.called('b');
  open.empty();
  const otherRun = runWorkflow(other, model.services);
  await model.called('c');
  await Promise.all(['a', 'b', 'd'].map((text) => model.answer(text)));
  // These end late, after the other project's run has begun. Their clean-up must not clear the
  // state that now belongs to that run.
  await Promise.all([...singles, run]);
  expect(anyRunning.value).toBe(true); // the other one
  await model.answer('c');
  expect([await otherRun, anyRunning.value]).toEqual([{ ok: true, message: '2 个节点完成' }, false]);
});

test('a run takes what is still being stored, and two presses are one', async () => {
  const { open, operations } = openTestProject(branches('a', 1));
  const updateNode = operations.updateNode as (...args: unknown[]) => unknown;
  operations.updateNode = async (...args) => {
    await setImmediate(); // the back end takes its time
    return updateNode(...args);
  };
  const type = (text: string) => open.patchNodeData('text-a', { text });
  const model = heldModel();

  // Not awaited, so the text is still on its way to the store when the run begins. The run waits
  // for it and asks with "b". The second press is refused because the running flag is set before
  // the first wait.
  const typed = type('b');
  const runs = [1, 2].map(() => runWorkflow(open, model.services));
  await model.answer('b');
  expect((await Promise.all([...runs, typed]))[1]).toEqual({ ok: false, message: '工作流正在运行中' });

  // A draft stands for an edit that has not been sent to the store yet; the run has it stored
  // before it reads the node.
  open.drafts.add(() => type('c'));
  const singles = [1, 2].map(() => executeSingleNode(open, 'a', model.services));
  await model.answer('c');
  await Promise.all(singles);

  // When the edits cannot be stored, the run ends before the model is asked, so the list of asked
  // texts stays as it was. The raw database message reaches the user translated.
  operations.updateNode = () => Promise.reject(new Error('database or disk is full'));
  open.drafts.add(() => type('d'));
  const message = '磁盘空间不足，请清理后重试';
  expect(await runWorkflow(open, model.services)).toEqual({ ok: false, message });
  expect(model.asked()).toEqual(['b', 'c']);
});

test('a node that was still preparing at a sign-out asks nothing at the cost of the next account', async () => {
  const { open, stored } = openTestProject({
    nodes: { photo: ['refImage', { image_data: 'data:image/png;base64,AA==' }], words: ['reverse'] },
    edges: [['photo', 'words', 'image-input']],
  });
  // The login is read once when the node's work starts. It changes during the compression, which
  // comes before the model call, so the node has to notice the difference and stop there.
  const login = vi.spyOn(token, 'currentLogin').mockReturnValue(1);
  onTestFinished(() => login.mockRestore());
  const callModel = vi.fn(async () => '茶壶');
  const compressImage = async (picture: string) => {
    login.mockReturnValue(3);
    return picture;
  };
  await executeSingleNode(open, 'words', fakeServices({ compressImage, callModel }));
  expect(callModel).not.toHaveBeenCalled();
  expect(stored('words')).toMatchObject({ status: 'error', error: '已取消' });
});
