// The form and the task side together, with a cloud whose answers come in the order that each test chooses.
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import type { CloudVideoTask } from '#common/cloud/video';
import type { VideoTaskSyncInput } from '#common/records/videoGeneration';
import { json, openTestPage } from '#shell/testing';
import { useVideoForm } from './form/videoForm';
import { useVideoTasks } from './tasks/tasks';

/**
 * The model rich speaks seedance, whose rules take pictures, videos and audio, while plain speaks
 * grok, which takes pictures only. Loading the catalog picks the first entry when nothing is
 * chosen yet, so a freshly opened page stands on rich.
 */
const MODELS = [
  {
    model_id: 'rich',
    provider_protocol: 'seedance',
    skus: [{ sku_key: 'any', duration_seconds: 0 }],
    supported_modes: ['fast', 'standard'],
    supported_durations: [5, 10],
    supported_resolutions: ['720p'],
  },
  { model_id: 'plain', provider_protocol: 'grok', skus: [{ sku_key: 'one', mode: 'standard' }] },
];

const taskOf = (id: string, status = 'running') => ({ id, status }) as CloudVideoTask;
const fileOf = (name: string, type: string) => new File(['bytes'], name, { type });
/**
 * Moves the fake clock by nothing, which still lets pending promise callbacks run.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

/**
 * Requests that have no reply yet, oldest first. The code under test stays suspended on each until
 * a test answers it, and that is how a test decides the order of the replies.
 */
let waiting: { path: string; body: unknown; answer: (response: Response) => void }[];
let mirrored: VideoTaskSyncInput[];
let deletedIds: string[];

beforeEach(() => {
  vi.useFakeTimers();
  [waiting, mirrored, deletedIds] = [[], [], []];
  openTestPage(({ method, path, body }) => {
    // The catalog is the one cloud request answered at once, so openPage can wait for it without a
    // test having to step in.
    if (path.endsWith('/catalog')) return json(200, { models: MODELS });
    return new Promise((answer) => waiting.push({ path: `${method} ${path}`, body, answer }));
  });
  const sync = (input: VideoTaskSyncInput) => {
    mirrored.push(structuredClone(input)); // fails for what could not cross the bridge
    // A null tells the caller that the record was deleted; otherwise the task comes back as it was
    // given.
    return deletedIds.includes(input.task.id ?? '') ? null : input.task;
  };
  const operations = {
    submitTask: async (body: unknown) => {
      const response = await new Promise<Response>((answer) => waiting.push({ path: 'submitTask', body, answer }));
      if (!response.ok) throw new Error('任务可能已创建');
      return response.json();
    },
    syncTask: sync,
    syncTasks: (inputs: VideoTaskSyncInput[]) => inputs.map(sync),
    getDeletedIds: () => deletedIds,
    get: (id: string) => ({ id }),
    prepareReference: (picture: Uint8Array) => picture,
  };
  const invoke = async (name: keyof typeof operations, argument: never) => operations[name](argument);
  vi.stubGlobal('api', { videoGen: { invoke, onUpdated: () => () => {}, onDeleted: () => () => {} } });
  setActivePinia(createPinia());
});
afterEach(() => void vi.useRealTimers());

/**
 * Both parts run in one effect scope, so leave() stops their watchers and runs their disposal
 * hooks as a closed page would. The prompt has blanks around it so that a test can see it trimmed
 * in what is sent.
 */
async function openPage() {
  const scope = effectScope();
  const parts = scope.run(() => {
    const tasks = useVideoTasks();
    return { tasks, form: useVideoForm(tasks) };
  });
  if (!parts) throw new Error('The scope has ended');
  await parts.form.specification.loadCatalog();
  parts.form.texts.prompt = ' 海 ';
  return { ...parts, leave: () => scope.stop() };
}

/**
 * A path begins with its method, so 'GET' finds the list requests and 'a/refresh' the refreshes of
 * task a. A submission is filed under its bare name, without a method.
 */
const questions = (part: string) => waiting.filter(({ path }) => path.includes(part));

/** Answers the oldest open question that holds the text, or the one at `place` among them. */
async function answer(part: string, body: unknown, { place = 0, status = 200 } = {}) {
  // This wait lets code that was just started reach its request; the one after the reply lets it
  // react before the test looks.
  await settle();
  const question = questions(part)[place];
  if (!question) throw new Error(`Nobody asked for ${part}`);
  // An answered question leaves the queue, so the next call meets the one after it, and an empty
  // queue proves that nothing else was asked.
  waiting.splice(waiting.indexOf(question), 1);
  question.answer(json(status, body));
  await settle();
  return question.body;
}

async function answerUpload(id: string) {
  await expect.poll(() => questions('reference-assets'), { interval: 1 }).not.toEqual([]); // a file is read first
  return answer('reference-assets', { asset: { id, url: `https://cloud/${id}` } });
}
const mirroredStates = () => mirrored.map(({ task }) => `${task.id} ${task.status}`);

describe('the form', () => {
  test('refills the empty choices after a changed one, and keeps choices and references over a reload', async () => {
    const { specification, references } = (await openPage()).form;
    specification.choose('duration', '');
    expect(specification.selection.duration).toBe('');
    // The mode stands first in the cascade, so the emptied duration after it is filled again, here
    // with 5. The aspect ratio stays empty, as this model lists none.
    specification.choose('mode', 'standard');
    void references.addFiles([fileOf('a.png', 'image/png')]);
    await answerUpload('a');
    // The chosen model is found again in the new catalog, so the selection is only fitted and not
    // begun anew. That leaves the reset counter alone, and the uploaded picture survives.
    await specification.loadCatalog();
    expect(specification.selection).toEqual({ mode: 'standard', duration: 5, resolution: '720p', aspect_ratio: '' });
    expect(references.assets).toHaveLength(1);
  });

  test('cannot be submitted during an upload, and keeps what came before a refused file', async () => {
    const { form } = await openPage();
    form.specification.chooseModel('plain');
    // A file without a type counts as a picture, so a goes through. The video is refused before
    // any request and ends the pick, which is why c.png is never asked for and the queue ends
    // empty.
    void form.references.addFiles([fileOf('a', ''), fileOf('b.mp4', 'video/mp4'), fileOf('c.png', 'image/png')]);
    expect(form.canSubmit).toBe(false);
    await answerUpload('a');
    expect([form.error, form.canSubmit, waiting]).toEqual(['当前模型支持的参考素材：图片', true, []]);
    expect(form.references.assets).toMatchObject([{ id: 'a', label: '参考图1' }]);
  });

  test('takes no upload that was meant for another model', async () => {
    const { form } = await openPage();
    void form.references.addFiles([fileOf('a.mp4', 'video/mp4'), fileOf('b.mp4', 'video/mp4')]);
    await settle();
    // Choosing a model drops the running pick at once, so the form no longer waits for it although
    // its request is still open.
    form.specification.chooseModel('plain');
    expect(form.canSubmit).toBe(true);
    // The reply finds its pick gone: the asset is thrown away, and b.mp4, which was next in line,
    // is never sent.
    await answerUpload('a');
    expect([form.references.assets, waiting]).toEqual([[], []]);
  });

  test('has its task mirrored with what was sent, also after the page was left, and then polls nothing', async () => {
    const { form, leave } = await openPage();
    void form.submit();
    void form.submit();
    // Changed after the submission began, so both the body and the mirrored parameters must still
    // say 5.
    form.specification.choose('duration', 10);
    leave();
    const sent = await answer('submitTask', { task: taskOf('a') });
    expect(sent).toMatchObject({ sku_key: 'any', prompt: '海', duration_seconds: 5, reference_audio_urls: [] });
    expect(sent).toHaveProperty('negative_prompt', undefined);
    expect(mirrored).toMatchObject([{ task: { id: 'a' }, requestParams: { mode: 'fast', duration_seconds: 5 } }]);
    // An open page asks for a running task after 3000 ms, as the tests of the current task show.
    // Ten seconds of silence mean that a page already left starts no polling.
    await vi.advanceTimersByTimeAsync(10_000);
    expect(questions('POST')).toEqual([]);
  });

  test('shows after a failed submission whether there is a task all the same', async () => {
    const { form, tasks } = await openPage();
    void form.submit();
    // The failure does not tell whether the cloud made the task. The list is therefore asked for
    // next, and its answer brings the task in beside the error.
    await answer('submitTask', {}, { status: 504 });
    await answer('GET', { data: [taskOf('a')] });
    expect([form.error, tasks.list]).toMatchObject(['任务可能已创建', [{ id: 'a' }]]);
  });
});

describe('the current task', () => {
  test('is polled through failures until it ends, and no older answer brings it back', async () => {
    const { tasks } = await openPage();
    await tasks.open(taskOf('a'));
    // This list request is the oldest of all and stays open until the end, when its answer is long
    // out of date.
    void tasks.loadTasks();
    await vi.advanceTimersByTimeAsync(3000);
    await answer('a/refresh', { error: '云端繁忙' }, { status: 503 });
    // The failed poll has not ended the polling: exactly one new request is open, and the error
    // stays visible while it waits.
    await vi.advanceTimersByTimeAsync(6000);
    expect([tasks.errors.get('a'), questions('a/refresh').length]).toEqual(['云端繁忙', 1]);
    void tasks.refresh('a');

    // Place 1 is the refresh made by hand, the newer of the two. Its answer says completed; the
    // older poll and the still older list then both say running, and neither may undo it.
    await answer('a/refresh', { task: taskOf('a', 'completed') }, { place: 1 });
    await answer('a/refresh', { task: taskOf('a') });
    await answer('GET', { data: [taskOf('a')] });
    expect([tasks.current?.status, tasks.list[0]?.status, tasks.errors.size]).toEqual(['completed', 'completed', 0]);
    // The outdated state must not reach the records either, so no mirrored entry says running.
    expect(mirroredStates()).toEqual(['a completed', 'a completed']);
    await vi.advanceTimersByTimeAsync(10_000);
    expect(questions('refresh')).toEqual([]);
  });

  test('is not replaced by a late answer for another, which is mirrored all the same', async () => {
    const { tasks } = await openPage();
    await tasks.open(taskOf('a'));
    void tasks.refresh('a');
    void tasks.cancel('a');
    // Two requests for a are still open when b takes its place. The failed cancel must not show up
    // under b, while the finished state of a must still reach its record.
    await tasks.open(taskOf('b', 'failed'));
    await answer('a/cancel', { error: '无法取消' }, { status: 409 });
    await answer('a/refresh', { task: taskOf('a', 'completed') });
    expect([tasks.current?.id, tasks.cancelError, mirroredStates()]).toEqual(['b', '', ['a completed']]);
    // This task was opened and not submitted from the form, so the mirror gets no reference list
    // and an empty mode.
    expect(mirrored[0]).toMatchObject({ referenceAssets: undefined, requestParams: { mode: '' } });
  });

  test('tells a failed cancel beyond the next poll', async () => {
    const { tasks } = await openPage();
    await tasks.open(taskOf('a'));
    void tasks.cancel('a');
    await answer('a/cancel', { error: '无法取消' }, { status: 409 });
    await vi.advanceTimersByTimeAsync(3000);
    // A good refresh clears the polling error of a task, but the message about the cancel must
    // outlive it.
    await answer('a/refresh', { task: taskOf('a') });
    expect(tasks.cancelError).toBe('无法取消');
  });

  test('leaves the page unsaved when its record turns out deleted', async () => {
    const { tasks } = await openPage();
    await tasks.open(taskOf('a', 'completed'));
    // From here on the mirror answers null for this task although the page still shows it. Saving
    // must then close it without reporting an error.
    deletedIds.push('a');
    await tasks.save(taskOf('a', 'completed'));
    expect([tasks.current, tasks.errors.size]).toEqual([undefined, 0]);
  });
});
