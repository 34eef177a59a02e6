import { useVueFlow } from '@vue-flow/core';
import { useCountdown } from '@vueuse/core';
import type { NodePosition } from '#common/records/canvas';
import { showToast } from '#shell/controls/overlays/toast';
import { anyRunning } from '#shell/stores/workflowRun';
import { useCanvasStore } from '../../project/canvasStore';
import type { OpenProject } from '../../project/openProject';
import { computeLayout, type Direction } from './computeLayout';

const UNDO_SECONDS = 5;

/** Arranges the canvas, and for a few seconds takes the last arrangement back. */
export function useAutoLayout(open: OpenProject) {
  const flow = useVueFlow();
  const store = useCanvasStore();
  const countdown = useCountdown(0);
  let snapshot: NodePosition[] = [];

  /** In place: to make the cards anew would take as long as opening the project, and lose what is half typed. */
  function place(positions: readonly NodePosition[]) {
    for (const { id, position_x: x, position_y: y } of positions) {
      const card = flow.findNode(id);
      if (card) card.position = { x, y };
    }
  }

  /** The cards move while the back end writes, and go back if that fails. */
  async function moveTo(positions: NodePosition[], storedFirst?: Promise<unknown>) {
    place(positions);
    try {
      await storedFirst;
      await open.updateNodePositions(positions);
    } catch (error) {
      place(open.nodes);
      throw error;
    }
    void flow.fitView({ padding: 0.2, maxZoom: 1, duration: 300 });
  }

  /** The direction is remembered also when nothing can be arranged now. */
  async function arrange(direction: Direction) {
    const { id, layout_direction } = open.project;
    const remembered =
      layout_direction === direction ? undefined : store.updateProject(id, { layout_direction: direction });
    if (anyRunning.value || open.nodes.length < 2) {
      await remembered;
      if (!anyRunning.value) showToast('画布节点不足，无需整理', { kind: 'success', duration: 2000 });
      return;
    }

    countdown.stop();
    const before = open.nodes.map(({ id, position_x, position_y }) => ({ id, position_x, position_y }));
    const positions = computeLayout(open, direction, (nodeId) => flow.findNode(nodeId)?.dimensions);
    await moveTo(positions, remembered);
    snapshot = before;
    countdown.start(UNDO_SECONDS);
    showToast('已整理布局，5 秒内可撤销', { kind: 'success', duration: 2500 });
  }

  async function undo() {
    countdown.stop();
    await moveTo(snapshot);
    showToast('已撤销布局整理', { kind: 'success', duration: 1500 });
  }

  return { arrange, undo, undoSeconds: countdown.remaining };
}
