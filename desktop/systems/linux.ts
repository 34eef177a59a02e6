import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { FileFilter } from '#common/files';
import { handOver, MissingProgramError, runProgram } from './programs';
import type { DialogRequest, System } from './system';

/** Under a locale without UTF-8 the dialog program refuses Chinese titles. */
const CHINESE = { env: { LC_ALL: 'C.UTF-8', LANGUAGE: 'zh_CN' } };

/** Occurs in no path, and each path begins with a "/" of its own, so that the first two always separate. */
const SEPARATOR = '//';

function filterArgument({ name, extensions }: FileFilter): string {
  // The program tells "png" from "PNG", and cameras write the latter.
  const patterns = extensions.flatMap((each) => (each === '*' ? ['*'] : [`*.${each}`, `*.${each.toUpperCase()}`]));
  return `--file-filter=${name.replaceAll('|', '/')} | ${[...new Set(patterns)].join(' ')}`;
}

async function choosePaths({ kind, title, folder, name, allowsSeveral, filters }: DialogRequest): Promise<string[]> {
  const { code, stdout, stderr } = await runProgram(
    'zenity',
    [
      '--file-selection',
      `--title=${title}`,
      `--filename=${join(folder, '/', name)}`,
      `--separator=${SEPARATOR}`,
      ...(kind === 'folder' ? ['--directory'] : []),
      ...(kind === 'save' ? ['--save', '--confirm-overwrite'] : []),
      ...(allowsSeveral ? ['--multiple'] : []),
      ...filters.map(filterArgument),
    ],
    CHINESE,
  );
  if (code === 0) return stdout.replace(/\n$/, '').split(SEPARATOR).filter(Boolean);
  const isCancelled = code === 1 && !stderr.includes('cannot open display');
  if (isCancelled) return [];
  throw new Error(`无法显示文件对话框：${stderr.trim() || `zenity ${code}`}`);
}

/** Meanings of the exit codes that `xdg-open` documents. */
const OPEN_ERRORS: Record<number, string> = {
  2: '文件不存在',
  3: '没有可以打开它的程序',
  4: '打开失败',
};

async function open(target: string): Promise<string> {
  const code = await handOver('xdg-open', [target]);
  return code === 0 ? '' : (OPEN_ERRORS[code ?? 4] ?? `打开失败（${code}）`);
}

async function reveal(path: string): Promise<void> {
  const address = pathToFileURL(path).href.replaceAll(',', '%2C'); // a comma would begin the next entry of the list
  const shown = await runProgram('dbus-send', [
    '--session',
    '--print-reply',
    '--reply-timeout=5000',
    '--dest=org.freedesktop.FileManager1',
    '/org/freedesktop/FileManager1',
    'org.freedesktop.FileManager1.ShowItems',
    `array:string:${address}`,
    'string:',
  ]).catch((error) => {
    if (error instanceof MissingProgramError) return { code: null };
    throw error;
  });
  if (shown.code === 0) return;
  const problem = await open(dirname(path)); // not every file manager answers this call
  if (problem) throw new Error(problem);
}

export const linux: System = {
  choosePaths,
  open,
  reveal,
  async showError(title, text) {
    await handOver('zenity', ['--error', '--no-markup', '--width=480', `--title=${title}`, `--text=${text}`], CHINESE);
  },
};
