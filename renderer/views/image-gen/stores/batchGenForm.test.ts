/*
 * Drives the batch form against a faked back end whose generate calls stay open until a test
 * settles them. Each test begins with three tasks and a chosen model, and decides for itself when
 * results, failures, a sign-out or a removal arrive.
 */
import { beforeEach, expect, test } from 'vitest';
import { clearCloudAuth } from '#shell/cloud/token';
import { fullSizeUrl, saveEdit } from '../generations';
import { useBatchGenFormStore } from './batchGenForm';
import { record, startBackEnd } from './testing';

let backEnd: ReturnType<typeof startBackEnd>;
let form: ReturnType<typeof useBatchGenFormStore>;

beforeEach(() => {
  backEnd = startBackEnd();
  form = useBatchGenFormStore();
  // The blanks show that the prompt is trimmed before it is sent.
  form.$patch({ selectedProviderId: 'own', selectedModelId: 'm', defaultPrompt: ' first ' });
  for (const photo of ['a', 'b', 'c']) form.addTask(photo);
});

/**
 * An error text takes the place of the status, so one list shows both.
 */
const states = () => form.tasks.map(({ status, error }) => error || status);

test('two tasks run side by side, each with the form of its moment, and the next start takes what is unfinished', async () => {
  const { calls, untilCalls } = backEnd;
  const run = form.startAll();
  expect(states()).toEqual(['generating', 'generating', 'pending']);
  form.defaultPrompt = 'second';
  // The run holds the tasks it found at its start, so this one stays out, while the new default
  // prompt still reaches 'c', which has not begun.
  form.addTask('late');
  // An empty message makes the task fall back to '生成失败'.
  calls[1]?.reject(new Error(''));
  await untilCalls(3);
  expect(calls.map(({ options }) => options.prompt)).toEqual(['first', 'first', 'second']);
  calls[0]?.resolve([record('a')]);
  // A call that resolves still fails its task if the record is not 'done'.
  calls[2]?.resolve([record('c', { status: 'error', error: 'refused' })]);
  await run;
  expect(states()).toEqual(['done', '生成失败', 'refused', 'pending']);

  // 'a' is done and left out; 'b' and 'c' take the two places, so 'late' waits although it is now
  // in the run.
  void form.startAll();
  expect(states()).toEqual(['done', 'generating', 'generating', 'pending']);
  expect(form.canStart).toBe(false);
});

test('a picture that its lost login had failed shows when it comes after all', async () => {
  const run = form.startAll();
  clearCloudAuth();
  // Two calls are open, as the third task never began. Both get the id 'a', and the late event
  // changes only the first task that has it.
  for (const { resolve } of backEnd.calls) resolve([record('a', { status: 'error', error: '登录已过期' })]);
  await run;
  // Found by `genId`, which a task keeps from a failed record too.
  backEnd.push({ type: 'completed', genId: 'a', generation: record('a') });
  expect(form.tasks[0]).toMatchObject({ status: 'done', error: '', resultPath: 'a.png' });
});

test('what has not begun at a sign-out waits for another start', async () => {
  const run = form.startAll();
  // The run compares the login before each task: the two open calls may finish, but the third is
  // skipped and stays pending.
  clearCloudAuth();
  for (const { resolve } of backEnd.calls) resolve([record('a')]);
  await run;
  expect(states()).toEqual(['done', 'done', 'pending']);
});

test('a saved edit takes the place of the result, and is loaded again after the next one', async () => {
  backEnd.operations.saveEditedImage.mockResolvedValue(record('made', { result_path: 'made_edited.png' }));
  // `showEdit` finds its task by `genId`, so the task needs one without having run.
  Object.assign(form.tasks[0] ?? {}, { genId: 'made', resultPath: 'made.png' });
  async function edit() {
    form.showEdit(await saveEdit('made', 'data:'));
    return fullSizeUrl(form.tasks[0]?.resultPath ?? '');
  }
  const shown = await edit();
  expect(shown).toContain('made_edited.png');
  // The path is the same both times; only the counter of saved edits in the address differs.
  expect(await edit()).not.toBe(shown);
});

test('a task that was removed while the user was asked is not tried again', async () => {
  // `removeTask` puts a new array in place, so this loop still visits all three tasks of the old
  // one.
  for (const task of form.tasks) {
    form.removeTask(task);
    await form.retryTask(task);
  }
  expect(backEnd.calls).toEqual([]);
});

test.each([
  { why: 'every task has a prompt of its own', shared: ' ', own: ['x', 'y', 'z'], canStart: true },
  { why: 'one task has only blanks', shared: '', own: ['x', ' ', 'z'], canStart: false },
  { why: 'the default prompt is at the limit', shared: 'x'.repeat(3900), own: [], canStart: true },
  { why: 'an own prompt is too long', shared: 'x', own: ['x'.repeat(3901)], canStart: false },
])('start is $canStart when $why', ({ shared, own, canStart }) => {
  form.defaultPrompt = shared;
  // Tasks without an entry get a blank and use the shared prompt, so in the last case only the
  // first task is too long, by one character over 3900.
  for (const [index, task] of form.tasks.entries()) task.customPrompt = own[index] ?? '';
  expect(form.canStart).toBe(canStart);
});
