/*
 * Checks the open and save dialogs along their three ways to an answer: a native program, a
 * prepared file of answers, and a question in the page. The Linux tests install a fake `zenity`
 * script and compare both the arguments it was called with and the reply made from its output.
 * Questions in the page go to a mocked window that hands out its answers in order. The tests share
 * one folder of fake programs and one pair of dialog functions.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { AskingWindow } from '#common/protocol/operations';
import { createDialogs } from './dialogs';
import { useFakePrograms } from './testing';

const programs = useFakePrograms();
const { showOpenDialog, showSaveDialog } = createDialogs({});
const runsOnLinux = process.platform === 'linux';

/**
 * Gives one answer per question and null once they run out, which counts as cancelling, so a
 * prompt that asks too often ends instead of looping. The id equals the kind, so two windows of
 * one kind would share the one-dialog limit.
 */
function windowOf(kind: AskingWindow['kind'], ...answers: (string | null)[]) {
  const ask = vi.fn(async (..._call: unknown[]) => answers.shift() ?? null);
  return { id: kind, kind, ask } as unknown as AskingWindow & { ask: typeof ask };
}

test.runIf(runsOnLinux)('the native dialog gets every wish and answers the paths in the chosen order', async () => {
  // The separator `//` followed by the slash of the next absolute path gives three slashes. The
  // first line break belongs to a file name and must survive; the last one only ends the output.
  programs.install('zenity', `printf '/tmp/b|1\\n2.png///tmp/a.png\\n'`);
  const reply = await showOpenDialog(windowOf('window'), {
    title: '-选择 "图片"',
    defaultPath: programs.folder,
    filters: [{ name: '图片', extensions: ['png', 'jpg'] }],
    properties: ['openFile', 'multiSelections'],
  });
  expect(reply).toEqual({ canceled: false, filePaths: ['/tmp/b|1\n2.png', '/tmp/a.png'] });
  expect(programs.calls('zenity')).toEqual([
    [
      '--file-selection',
      '--title=-选择 "图片"',
      `--filename=${programs.folder}/`,
      '--separator=//',
      '--multiple',
      '--file-filter=图片 | *.png *.PNG *.jpg *.JPG',
    ],
  ]);
});

test.runIf(runsOnLinux)('a cancelled dialog is no failure, and one that cannot be shown is', async () => {
  // Exit code 1 with nothing on stderr means that the user cancelled; the same code with a message
  // there is a failure.
  programs.install('zenity', 'exit 1');
  expect(await showSaveDialog(undefined, {})).toEqual({ canceled: true, filePath: '' });
  programs.install('zenity', 'echo "cannot open display: " >&2; exit 1');
  await expect(showSaveDialog(undefined, {})).rejects.toThrow('cannot open display');
});

test.runIf(runsOnLinux)('a window has one dialog at a time', async () => {
  // The script runs until the file `chosen` exists, so the first dialog is certainly still open
  // when the second one is asked for.
  programs.install('zenity', `while [ ! -e '${programs.folder}/chosen' ]; do sleep 0.02; done; echo /tmp/a`);
  const window = windowOf('window');
  const first = showOpenDialog(window, {});
  expect(await showSaveDialog(window, {})).toEqual({ canceled: true, filePath: '' });
  writeFileSync(join(programs.folder, 'chosen'), '');
  expect(await first).toEqual({ canceled: false, filePaths: ['/tmp/a'] });
});

test('a file of answers stands for the user, one answer for each dialog', async () => {
  const answersFile = join(programs.folder, 'answers.json');
  const reply = { canceled: true, filePaths: [], error: '坏了' };
  // One entry for each form an answer can take: a single path, several paths, null for cancelled,
  // and a whole reply that is passed on as it is.
  writeFileSync(answersFile, JSON.stringify(['/a', ['/b', '/c'], null, reply]));
  const prepared = createDialogs({ answersFile });
  expect(await prepared.showSaveDialog(undefined, {})).toEqual({ canceled: false, filePath: '/a' });
  expect(await prepared.showOpenDialog(undefined, {})).toEqual({ canceled: false, filePaths: ['/b', '/c'] });
  expect(await prepared.showOpenDialog(undefined, {})).toEqual({ canceled: true, filePaths: [] });
  expect(await prepared.showOpenDialog(undefined, {})).toEqual(reply);
  // Each answer is removed from the file as it is taken, so four dialogs leave an empty list and
  // the fifth fails.
  expect(readFileSync(answersFile, 'utf8')).toBe('[]');
  await expect(prepared.showOpenDialog(undefined, {})).rejects.toThrow('无法显示对话框');
});

test('a browser tab, and a window without a dialog program, ask in the page until the answer can be used', async () => {
  const file = join(programs.folder, 'a b.txt');
  writeFileSync(file, '');

  // The first answer is not absolute, the second names one path that exists and one that doesn't,
  // and the third is accepted once its outer spaces are trimmed.
  const tab = windowOf('tab', 'a b.txt', `"${file}" "/missing"`, ` ${file} `);
  expect(await showOpenDialog(tab, { title: '打开', defaultPath: file })).toEqual({
    canceled: false,
    filePaths: [file],
  });
  expect(tab.ask.mock.calls[0]).toEqual(['prompt', '打开\n请输入文件的完整路径：', file]);
  // The remark stands between title and question, so the second line is the question itself on the
  // first try and the complaint about the previous answer after that.
  expect(tab.ask.mock.calls.map(([, text]) => String(text).split('\n')[1])).toEqual([
    '请输入文件的完整路径：',
    '不是完整路径：a b.txt',
    '找不到文件：/missing',
  ]);

  // An existing file is replaced only when the user says so twice.
  const saving = windowOf('tab', file, join(programs.folder, 'new.txt'));
  // The existing file brings up the question again, and a different, new path then needs no
  // confirmation.
  expect(await showSaveDialog(saving, {})).toEqual({ canceled: false, filePath: join(programs.folder, 'new.txt') });
  expect(await showSaveDialog(windowOf('tab', file, file), {})).toEqual({ canceled: false, filePath: file });

  const path = process.env.PATH;
  // No dialog program can be found under this PATH, so a real window falls back to the question in
  // the page. PATH belongs to the whole process and is put back below.
  process.env.PATH = join(programs.folder, 'empty');
  expect(await showOpenDialog(windowOf('window', file), {})).toEqual({ canceled: false, filePaths: [file] });
  process.env.PATH = path;
});
