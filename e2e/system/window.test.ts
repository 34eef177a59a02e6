/*
 * Starts one desktop application on a new user-data folder and checks how its window deals with
 * what surrounds it: addresses, files, outside links, downloads, secrets and the ending of
 * processes. The tests share `application` and `page`, and `page` is replaced whenever a window
 * is, so they need their order: a later test goes on with the page that an earlier one left. A
 * shell script named `xdg-open`, found first in PATH, writes down what is opened outside. The last
 * test crashes its page and so works on an application of its own.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { askRunning } from '#desktop/lock';
import { startServer } from '#main/testing/httpServer';
import { plainPicture } from '#main/testing/pictures';
import {
  type Application,
  afterRestart,
  endWindow,
  newUserData,
  noProcessLeft,
  startApplication,
  waitFor,
} from '../application';

const userData = newUserData();
const opened = join(userData, 'opened.txt');
let application: Application;
let page: Page;

beforeAll(async () => {
  mkdirSync(join(userData, 'programs'), { recursive: true });
  const program = join(userData, 'programs', 'xdg-open');
  // Each call appends its first argument as one line to `opened.txt`. Without the executable mode
  // a search through PATH would pass the script over.
  writeFileSync(program, `#!/bin/sh\necho "$1" >> "${opened}"\n`, { mode: 0o755 });
  const picture = plainPicture(60, 40, '#f27638', 4);
  // The name holds Chinese characters and a space, so an address made from it works only if
  // encoding and decoding agree along the whole way.
  writeFileSync(join(userData, '茶 壶.png'), await picture.png().toBuffer());
  // The folder stands before the inherited PATH, so the script wins over an installed `xdg-open`
  // while other programs are still found.
  application = startApplication({ userData, env: { PATH: `${join(userData, 'programs')}:${process.env.PATH}` } });
  page = await application.page();
});
afterAll(() => application.stop());

test('the page speaks Chinese and reaches the back end', async () => {
  expect(await page.title()).toBe('Trellisk');
  expect(await page.evaluate(() => api.dataDir.get())).toBe(userData);
  // The three names are given in the order of their code points. Only Chinese collation, which
  // goes by pinyin (a, li, zhang), turns them into 阿李张, so an unsorted result would show that the
  // page runs with another language.
  const text = await page.evaluate(() => [
    new Date(0).toLocaleDateString(),
    ['张', '李', '阿'].sort((a, b) => a.localeCompare(b)).join(''),
  ]);
  expect(text).toEqual(['1970/1/1', '阿李张']);
  // @ts-expect-error a misspelt operation does not compile
  const misspelt = page.evaluate(() => api.chat.invoke('listConversation', 'x'));
  // The call passes through `page.evaluate`, so the back end's refusal has to cross to the page
  // and from there to the test with its message whole.
  await expect(misspelt).rejects.toThrow('No handler serves "chat:listConversation"');
});

test('stored files show under their own addresses, and a canvas can read them', async () => {
  const shown = await page.evaluate(
    async (path) => {
      // It is declared inside the callback because functions of the test file do not exist in the
      // page. `decode()` rejects if the picture cannot be loaded, and `getImageData` throws if the
      // picture has tainted the canvas, so either failure ends the test instead of giving wrong
      // numbers.
      const load = async (address: string) => {
        const image = new Image();
        image.src = address;
        await image.decode();
        const canvas = new OffscreenCanvas(1, 1).getContext('2d') as OffscreenCanvasRenderingContext2D;
        canvas.drawImage(image, 0, 0);
        return [image.naturalWidth, canvas.getImageData(0, 0, 1, 1).data[0]];
      };
      return [
        await load(`local-file://img?rel=${encodeURIComponent('茶 壶.png')}`),
        await load(`local-file://img?p=${encodeURIComponent(path)}`),
        await load(`/file?rel=${encodeURIComponent('茶 壶.png')}`),
      ];
    },
    join(userData, '茶 壶.png'),
  );
  // 60 is the picture's width and 242 is 0xf2, the red part of `#f27638`. The three addresses must
  // lead to the same file.
  expect(shown).toEqual([
    [60, 242],
    [60, 242],
    [60, 242],
  ]);
});

test('small calls answer while a large text crosses', async () => {
  const answered = await page.evaluate(async () => {
    // Eight characters repeated three million times make 24 million characters, or 36 MB in UTF-8.
    const text = '中文 text '.repeat(3_000_000);
    let isDone = false;
    // This is not awaited here, so the loop below runs while the text travels to the settings and
    // back again.
    const saved = api.settings
      .invoke('set', 'vector_model', text)
      .then(() => api.settings.invoke('get', 'vector_model'));
    // `finally` hands the value on, so `done` still yields the text that was read back.
    const done = saved.finally(() => {
      isDone = true;
    });
    let small = 0;
    // Each pass waits for its answer before it asks again, so `small` counts finished round trips.
    // If the large text blocked the way, the count would stay near one.
    while (!isDone) {
      await api.dataDir.get();
      small++;
    }
    // A text that comes back changed gives 0, so the single expectation outside covers both the
    // content and the pace.
    return (await done) === text ? small : 0;
  });
  expect(answered).toBeGreaterThan(5);
});

test('a chosen file tells its path', async () => {
  await page.evaluate(() => {
    const input = document.createElement('input');
    input.type = 'file';
    document.body.append(input);
  });
  const file = join(userData, '茶 壶.png');
  // The driver would send the file's bytes, as if it came from another machine.
  const devTools = await page.context().newCDPSession(page);
  // The result is a handle to the element, not a copy. Its `objectId` tells the next command which
  // input is to receive the file.
  const { result } = await devTools.send('Runtime.evaluate', {
    expression: 'document.querySelector("input[type=file]")',
  });
  await devTools.send('DOM.setFileInputFiles', { files: [file], objectId: result.objectId });
  const paths = await page.evaluate(async () => {
    const [chosen] = document.querySelector<HTMLInputElement>('input[type=file]')?.files ?? [];
    // The second file is made in the page from the bytes of "x" and lies on no disk, so its path
    // is the empty text.
    return [await desktop.pathOf(chosen as File), await desktop.pathOf(new File(['x'], 'made.txt'))];
  });
  expect(paths).toEqual([file, '']);
});

test('whatever leads outside opens in the system’s browser, and the window stays', async () => {
  await page.evaluate(() => {
    const link = document.createElement('a');
    Object.assign(link, { href: 'https://example.com/new', target: '_blank', textContent: 'x' });
    document.body.append(link);
    // The clicks differ on purpose: the first asks for a new window, the later ones for a change
    // of this window, since `target` is emptied in between. `report.docx` is relative and resolves
    // against the page's own address, so it must neither reach `opened.txt` nor take the window
    // away.
    link.click();
    link.target = '';
    link.href = 'https://example.com/same';
    link.click();
    link.href = 'report.docx';
    link.click();
    window.open('https://example.com/script');
    location.href = 'https://example.com/away';
  });
  const addresses = ['new', 'same', 'script', 'away'].map((name) => `https://example.com/${name}`);
  // Every address ends with a newline, so four complete lines split into five parts, the last one
  // empty. Both sides are sorted below because separately started scripts may write in another
  // order.
  await waitFor(() => existsSync(opened) && readFileSync(opened, 'utf8').split('\n').length > 4, 'four addresses');
  expect(readFileSync(opened, 'utf8').trim().split('\n').sort()).toEqual(addresses.sort());
  expect(page.url()).toContain('http://trellisk.localhost/');
  expect(page.context().pages()).toHaveLength(1);
});

test('no address ends the application, and its host name leads to no other port', async () => {
  const other = await startServer((_request, response) => response.end());
  // With `no-cors` an answer from another origin is opaque and has status 0, so 0 means "reached"
  // and "nowhere" means that the connection failed. The page's own origin still shows its real
  // status, as the 404s do.
  const reach = (address: string, init?: RequestInit) =>
    page.evaluate(
      ([url, init]) =>
        fetch(url, { mode: 'no-cors', ...init }).then(
          ({ status }) => status,
          () => 'nowhere',
        ),
      [address, init] as const,
    );
  expect([await reach('/start/quit'), await reach('/start/quit', { method: 'POST' })]).toEqual([404, 404]);
  // Both addresses name the same running server and port. Only the host name differs, so the
  // second result is due to the name alone.
  expect([await reach(other.url), await reach(other.url.replace('127.0.0.1', 'trellisk.localhost'))]).toEqual([
    0,
    'nowhere',
  ]);
  other.stop();
});

test('pages offer downloads', async () => {
  // Listening starts together with the click, because a download that began before anyone listened
  // would be missed.
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.evaluate(() => {
      const link = document.createElement('a');
      link.href = URL.createObjectURL(new Blob(['text']));
      link.download = 'notes.txt';
      link.click();
    }),
  ]);
  expect(download.suggestedFilename()).toBe('notes.txt');
});

test('secrets outlive the page, and stand nowhere in clear', async () => {
  await page.evaluate(() => desktop.secrets.set('cloud_token', 'very-secret-token'));
  // Reloading drops whatever the page's scripts held in memory, so the value read next must come
  // from outside the page.
  await page.reload();
  expect(await page.evaluate(() => desktop.secrets.get('cloud_token'))).toBe('very-secret-token');
  // `-rl` prints the names of files that contain the text, in all subfolders. Empty output means
  // that neither folder has it in readable form.
  const found = spawnSync('grep', ['-rl', 'very-secret-token', `${userData}-desktop`, userData], { encoding: 'utf8' });
  expect(found.stdout).toBe('');
  await page.evaluate(() => desktop.secrets.remove('cloud_token'));
  expect(await page.evaluate(() => desktop.secrets.get('cloud_token'))).toBeNull();
});

describe('the life of the application', () => {
  // It uses the same folder as the running application, so this process hands over its wish and
  // ends. The promise gives its exit code.
  const secondStart = () => startApplication({ userData }).ended;

  test('a closed window comes back with the next start, and so does one whose browser was killed', async () => {
    await page.evaluate(() => localStorage.setItem('kept', 'yes'));
    // The first way asks the window to close, the second kills the browser without warning. `-f`
    // matches the whole command line, the folder in the pattern keeps other browsers alive, and
    // `--` stops `pkill` from reading the pattern as an option.
    for (const end of [
      () => page.evaluate(() => api.window.close()),
      async () => spawnSync('pkill', ['-KILL', '-f', '--', `--user-data-dir=${userData}-desktop/browser`]),
    ]) {
      await endWindow(page, end);
      // `exitCode` is null as long as a process runs: the application must outlive its window, or
      // the second start would become a first one.
      expect(application.process.exitCode).toBeNull();
      expect(await secondStart()).toBe(0);
      page = await application.page();
      expect(await page.evaluate(() => localStorage.getItem('kept'))).toBe('yes');
    }
  });

  test('launched again while its window closes, it opens another', async () => {
    // The response is kept unanswered. The page's synchronous request therefore blocks its thread
    // until `answer.end()` below, which holds the window in the middle of closing.
    let answer: ServerResponse | undefined;
    const slow = await startServer((_request, response) => {
      answer = response;
    });
    const working = page.evaluate((url) => {
      const request = new XMLHttpRequest();
      request.open('GET', url, false); // nothing else happens in the page meanwhile
      request.send();
    }, slow.url);
    // The page goes away during this call, which may reject it. Without a handler that rejection
    // would fail the run.
    working.catch(() => {});
    await waitFor(() => answer, 'the request');
    const devTools = await page.context().newCDPSession(page);
    await devTools.send('Page.close'); // of which the page hears only when it has time
    const folder = `${userData}-desktop`;
    // It is not awaited yet, since the question has to be pending while the old window is still
    // held open.
    const shown = askRunning(folder, 'show');
    await askRunning(folder, 'version'); // by then the question before has arrived
    // Answering the request frees the page, which only now gets to its closing.
    await endWindow(page, async () => answer?.end());
    await shown;
    slow.stop();
    page = await application.page();
    expect(await page.evaluate(() => api.dataDir.get())).toBe(userData);
  });

  test('it goes on when nobody reads its output any more', async () => {
    // With the reading ends closed, a later write to these pipes fails with EPIPE. Several failing
    // requests follow, so that writes after the first broken one are tried too.
    for (const output of [application.process.stdout, application.process.stderr]) output?.destroy();
    for (let line = 0; line < 3; line++) await page.evaluate(() => fetch('/%')); // of each it prints that it failed
    expect(await page.evaluate(() => api.dataDir.get())).toBe(userData);
  });

  test('a relaunch ends the process and brings the application back', async () => {
    // From here `application` stands for a process that has ended, while `page` belongs to its
    // successor. That is why the successor is ended below by a start with `--quit` and not through
    // `application`.
    page = await afterRestart({ application }, (before) => before.evaluate(() => api.app.relaunch()));
    expect(await application.ended).toBe(0);
    expect(await page.evaluate(() => localStorage.getItem('kept'))).toBe('yes');
    const quitting = startApplication({ userData, args: ['--quit'] });
    expect(await quitting.ended).toBe(0);
    expect(quitting.output()).toContain('正在退出');
    await noProcessLeft(userData);
  });
});

test('after a crash of the page a second start opens a new window', async () => {
  const crashed = startApplication();
  const dying = await crashed.page();
  const devTools = await dying.context().newCDPSession(dying);
  // The page may die before it can answer the command, so the promise is neither awaited nor
  // allowed to reject unhandled.
  void devTools.send('Page.crash').catch(() => {});
  // The whole browser has to be gone before the second start, which might otherwise meet the dying
  // window.
  await waitFor(() => !dying.context().browser()?.isConnected(), 'the dead window to go');
  await startApplication({ userData: crashed.userData }).ended;
  expect(await (await crashed.page()).evaluate(() => api.dataDir.get())).toBe(crashed.userData);
  await crashed.stop();
});
