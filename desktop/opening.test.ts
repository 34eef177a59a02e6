/*
 * Checks what reaches the system's programs when a path, a folder or an address is opened, or an
 * error is shown. Fake scripts take the place of `xdg-open`, `dbus-send` and `zenity`; they record
 * their arguments and set the outcome by exit code. Timeouts are faked, so the tests decide when a
 * running program has been watched long enough.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openExternal, openPath, showErrorBox, showItemInFolder } from './opening';
import { useFakePrograms } from './testing';

const programs = useFakePrograms();
const onLinux = test.runIf(process.platform === 'linux');

// How long a program is watched is for the tests to say.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

onLinux('a path is opened as it is, and a program that runs on has taken it', async () => {
  // Keeps running while the folder exists, like a viewer that stays open.
  programs.install('xdg-open', `while [ -e '${programs.folder}' ]; do sleep 0.1; done`);
  const opened = openPath('/tmp/-a $(b) "c".txt');
  // Spaces, quotes and `$(b)` arrive as one unchanged argument, so no shell has read them.
  await expect.poll(() => programs.calls('xdg-open')).toEqual([['/tmp/-a $(b) "c".txt']]);
  vi.advanceTimersByTime(1500);
  expect(await opened).toBe('');
  programs.install('xdg-open', 'exit 3');
  expect(await openPath('/tmp')).toBe('没有可以打开它的程序');
});

onLinux('a file is shown by the file manager, or its folder is opened', async () => {
  programs.install('xdg-open');
  programs.install('dbus-send');
  await showItemInFolder('/tmp/a, b.txt');
  // `dbus-send` separates the items of an array by commas, so a comma in the file name must arrive
  // as `%2C`.
  expect(programs.calls('dbus-send')[0]?.slice(-2)).toEqual(['array:string:file:///tmp/a%2C%20b.txt', 'string:']);
  expect(programs.calls('xdg-open')).toEqual([]);
  // When the file manager cannot be reached, the folder around the file is opened instead.
  programs.install('dbus-send', 'exit 1');
  await showItemInFolder('/tmp/a.txt');
  expect(programs.calls('xdg-open')).toEqual([['/tmp']]);
});

onLinux('only addresses of the web and of mail leave the application', async () => {
  programs.install('xdg-open');
  await openExternal('https://example.com/?a=1&b=$(x)');
  await openExternal('mailto:a@example.com');
  // The first two are valid addresses with a protocol that isn't allowed; the last two don't parse
  // as addresses at all.
  for (const address of ['file:///etc/passwd', 'javascript:alert(1)', '/usr/bin/true', '--help']) {
    await expect(openExternal(address)).rejects.toThrow(address);
  }
  expect(programs.calls('xdg-open').flat()).toEqual(['https://example.com/?a=1&b=$(x)', 'mailto:a@example.com']);
});

onLinux('a message that cannot be shown is no further failure', async () => {
  programs.install('zenity', 'exit 1');
  await showErrorBox('标题', '<b>原因</b>');
  // Without this option `zenity` would read `<b>` as formatting instead of showing it.
  expect(programs.calls('zenity')[0]).toContain('--no-markup');
});
