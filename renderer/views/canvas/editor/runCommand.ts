import { showToast } from '#shell/controls/overlays/toast';
import { anyRunning, cancelWorkflow, workflowRun } from '#shell/stores/workflowRun';
import { type RunResult, runWorkflow } from '../engine/runs';
import type { OpenProject } from '../project/openProject';

/** References that were left out matter more than the count of what finished. */
function report(result: RunResult): RunResult {
  const warnings = workflowRun.refImageWarnings;
  if (!warnings.length) return result;
  const failed = warnings.reduce((sum, warning) => sum + warning.failed, 0);
  const message = `${warnings.length} 个节点共 ${failed} 张参考图读取失败已被跳过，结果可能与预期不同`;
  return { ok: false, message };
}

/** Stops the run that is going, of whichever project; or runs this one, and tells the result wherever the user is then. */
export async function runOrStop(open: OpenProject): Promise<void> {
  if (cancelWorkflow()) {
    showToast('已请求停止，已开始的节点会继续完成', { kind: 'success', duration: 2500 });
    return;
  }
  const isRefused = anyRunning.value; // the warnings are then another run's
  const isEmpty = !open.nodes.length;
  const result = await runWorkflow(open);
  if (!isEmpty && !open.nodes.length) return; // the project was deleted, and by now another may run
  const { ok, message } = isRefused ? result : report(result);
  showToast(message, ok ? { kind: 'success', duration: 3000 } : { kind: 'error', duration: 5000 });
}
