import { resolve } from 'node:path';
import { system } from './systems/index';

const OUTSIDE = ['http:', 'https:', 'mailto:'];

/** Opens a file or folder with its default program; answers the system's error text, "" on success. */
export function openPath(path: string): Promise<string> {
  return system.open(resolve(path)); // never a text that a program could take for an option
}

export function showItemInFolder(path: string): Promise<void> {
  return system.reveal(resolve(path));
}

export async function openExternal(url: string): Promise<void> {
  const address = URL.canParse(url) ? new URL(url) : undefined;
  if (!address || !OUTSIDE.includes(address.protocol)) throw new Error(`只能打开网页或邮件地址：${url}`);
  const problem = await system.open(address.href);
  if (problem) throw new Error(problem);
}

/** For failures that leave no window to tell them in. It is left out where it cannot be shown. */
export async function showErrorBox(title: string, text: string): Promise<void> {
  await system.showError(title, text).catch(() => {});
}
