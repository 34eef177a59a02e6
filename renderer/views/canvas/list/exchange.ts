/*
 * Runs the export and import of projects and keeps the state a view can show: a flag while each is
 * under way, and the result of the last successful import. Whether the back end answers with a
 * failure or the call itself throws, the user gets a message and the flag falls again.
 */
import { ref, shallowRef } from 'vue';
import { messageOf } from '#common/errors';
import type { CanvasImportResult } from '#common/records/canvas';
import { showMessage } from '#shell/controls/overlays/messageBox';
import { translateError } from '#shell/errorMessages';
import { useCanvasStore } from '../project/canvasStore';

/** Projects go into a file and come out of one. The back end asks for the file; a cancelled dialog needs no word. */
export function useExchange() {
  const store = useCanvasStore();
  const isExporting = ref(false);
  const isImporting = ref(false);
  const report = shallowRef<CanvasImportResult>();

  // Nobody waits for the message, so the flag can fall while it is still open. A failure without a
  // reason reads 未知错误.
  const tell = (what: string, reason?: string) => void showMessage(`${what}: ${translateError(reason || '未知错误')}`);

  async function exportProjects(ids: string[]) {
    isExporting.value = true;
    try {
      const reply = await api.canvas.invoke('exportProjects', ids);
      if (!reply.success && !reply.canceled) tell('导出失败', reply.error);
    } catch (error) {
      tell('导出异常', messageOf(error));
    }
    isExporting.value = false;
  }

  async function importProjects() {
    isImporting.value = true;
    try {
      const reply = await api.canvas.invoke('importProjects');
      if (reply.success) {
        // Fetched before the report is set, so that whoever reacts to the report finds the list
        // already renewed.
        await store.fetchProjects();
        report.value = reply;
      } else if (!reply.canceled) tell('导入失败', reply.error);
    } catch (error) {
      tell('导入异常', messageOf(error));
    }
    isImporting.value = false;
  }

  return { isExporting, isImporting, report, exportProjects, importProjects };
}
