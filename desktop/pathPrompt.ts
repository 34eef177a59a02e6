// Asks for a path in the page itself, where the system has no dialog to offer.
import { statSync } from 'node:fs';
import { dirname, isAbsolute, join, normalize } from 'node:path';
import type { AskingWindow } from '#common/protocol/operations';
import type { DialogRequest } from './systems/system';

const QUESTIONS = {
  file: '请输入文件的完整路径：',
  folder: '请输入文件夹的完整路径：',
  save: '请输入保存位置的完整路径：',
};

/** Asks until the answer can be used; none when the user cancels. */
export async function promptForPaths(window: AskingWindow, request: DialogRequest): Promise<string[]> {
  const several = request.allowsSeveral ? '（多个路径请分别加上英文双引号）' : '';
  let proposed = join(request.folder, request.name);
  let remark = '';
  let toReplace = '';
  while (true) {
    const text = [request.title, remark, `${QUESTIONS[request.kind]}${several}`].filter(Boolean).join('\n');
    const answer = (await window.ask('prompt', text, proposed))?.trim();
    if (!answer) return [];
    const paths = pathsIn(answer);
    remark = paths.map((path) => problemWith(path, request)).find(Boolean) ?? '';
    const replaces = !remark && request.kind === 'save' && answer !== toReplace && Boolean(find(answer));
    if (replaces) {
      remark = '文件已存在，再次确定将替换它。';
      toReplace = answer;
    }
    if (!remark) return paths;
    proposed = answer;
  }
}

/** One path as it was typed, or several in double quotes, the way file managers copy them. */
function pathsIn(answer: string): string[] {
  const quoted = [...answer.matchAll(/"([^"]+)"/g)].map(([, path = '']) => path);
  return (quoted.length ? quoted : [answer]).map((path) => normalize(path));
}

const find = (path: string) => statSync(path, { throwIfNoEntry: false });

function problemWith(path: string, { kind, createsFolder }: DialogRequest): string {
  if (!isAbsolute(path)) return `不是完整路径：${path}`;
  const found = find(path);
  if (kind === 'folder') return found?.isDirectory() || (!found && createsFolder) ? '' : `找不到文件夹：${path}`;
  if (kind === 'file') return found?.isFile() ? '' : `找不到文件：${path}`;
  if (found?.isDirectory()) return `这是一个文件夹：${path}`;
  return find(dirname(path))?.isDirectory() ? '' : `找不到文件夹：${dirname(path)}`;
}
