// Export and import as the user asks for them: with a dialog, and with failures as answers.

import { readFile } from 'node:fs/promises';
import { messageOf } from '#common/errors';
import type { AskingWindow } from '#common/protocol/operations';
import type { CanvasImportResult } from '#common/records/canvas';
import { getDesktop } from '#main/core/desktop';
import { replaceFile } from '#main/core/files';
import { passGate } from '#main/core/gate';
import { applicationVersion } from '#main/core/installation/application';
import { exportProjects } from './exportProjects';
import { importProjects } from './importProjects';

/**
 * `success` decides which fields are there. A cancelled dialog answers `canceled` without an
 * error, so the page can tell it from a failure.
 */
type ExchangeReply<Result> = ({ success: true } & Result) | { success: false; canceled?: true; error?: string };

const FILTERS = [
  { name: 'Trellisk 画布', extensions: ['tkcanvas.json', 'json'] },
  { name: '全部文件', extensions: ['*'] },
];

function proposedName(count: number): string {
  // The day is taken from the ISO time, so it is the UTC day and can differ from the local one
  // around midnight. YYYY-MM-DD becomes YYYYMMDD.
  const stamp = new Date().toISOString().slice(0, 10).replaceAll('-', '');
  return count === 1 ? `画布-${stamp}.tkcanvas.json` : `画布-${count}个-${stamp}.tkcanvas.json`;
}

export async function exportProjectsToFile(
  window: AskingWindow,
  ids: string[],
): Promise<ExchangeReply<{ filePath: string; projectCount: number }>> {
  if (window.isClosed()) return { success: false, error: '窗口不可用' };
  // Answered before the dialog opens, so nobody picks a file name for an empty export.
  if (!Array.isArray(ids) || !ids.length) return { success: false, error: '未选中项目' };
  // The name counts the chosen ids, while `projectCount` counts the projects found: with two ids
  // of which one is gone, the name says 2 and the reply says 1.
  const options = { title: '导出流式画布', defaultPath: proposedName(ids.length), filters: FILTERS };
  const { canceled, filePath } = await getDesktop().showSaveDialog(window, options);
  if (canceled || !filePath) return { success: false, canceled: true };
  try {
    // Only the reading of the projects passes the gate; the dialog has been answered by then, and
    // the file is written afterwards.
    const file = await passGate(() => exportProjects(ids, applicationVersion()));
    await replaceFile(filePath, JSON.stringify(file, null, 2));
    return { success: true, filePath, projectCount: file.projects.length };
  } catch (error) {
    return { success: false, error: messageOf(error, '导出失败') };
  }
}

function parseFile(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\uFEFF/, '')); // editors on Windows put this mark in front
  } catch (error) {
    // Thrown rather than returned, so that the catch in importProjectsFromFile turns it into the
    // reply like any other failure.
    throw new Error(`文件格式错误：不是完整的 JSON（${messageOf(error)}）`);
  }
}

export async function importProjectsFromFile(window: AskingWindow): Promise<ExchangeReply<CanvasImportResult>> {
  if (window.isClosed()) return { success: false, error: '窗口不可用' };
  const chosen = await getDesktop().showOpenDialog(window, {
    title: '导入流式画布',
    filters: FILTERS,
    properties: ['openFile'],
  });
  const [path] = chosen.filePaths;
  if (chosen.canceled || !path) return { success: false, canceled: true };
  try {
    const file = parseFile(await readFile(path, 'utf8'));
    // Parsing comes first, so a broken file ends the import before the gate and before anything is
    // created.
    return { success: true, ...(await passGate(() => importProjects(file))) };
  } catch (error) {
    return { success: false, error: messageOf(error, '导入失败') };
  }
}
