import { useVueFlow } from '@vue-flow/core';
import { useTimeoutFn } from '@vueuse/core';
import { onScopeDispose, ref } from 'vue';
import type { NodePosition } from '#common/records/canvas';
import { tellFailure } from '#shell/tellFailure';
import type { OpenProject } from '../../project/openProject';
import { findSnapTop } from './rules';

/** A held arrow key moves a node thirty times a second. */
const KEY_SAVE_DELAY_MS = 300;

/** Lets the widget move and select nodes, snaps the dragged one to another's top edge, and stores where they end. */
export function useNodeMoves(open: OpenProject) {
  const flow = useVueFlow();
  /** Where the guide lies, in pixels from the top of the canvas area */
  const guideTop = ref<number>();
  const unsaved = new Map<string, NodePosition>();

  function save() {
    if (unsaved.size) open.updateNodePositions([...unsaved.values()]).catch(tellFailure('保存位置失败'));
    unsaved.clear();
  }
  const saveSoon = useTimeoutFn(save, KEY_SAVE_DELAY_MS, { immediate: false });
  onScopeDispose(save);

  flow.onNodesChange((changes) => {
    flow.applyNodeChanges(changes.filter(({ type }) => type === 'position' || type === 'select'));
    for (const change of changes) {
      if (change.type !== 'position' || change.dragging) continue;
      const position = flow.findNode(change.id)?.position; // the change that ends a drag carries none
      if (position) unsaved.set(change.id, { id: change.id, position_x: position.x, position_y: position.y });
      saveSoon.start();
    }
  });

  flow.onNodeDrag(({ node }) => {
    const top = findSnapTop(open.nodes, node.id, node.position.y);
    const { y, zoom } = flow.viewport.value;
    guideTop.value = top === undefined ? undefined : top * zoom + y;
    if (top !== undefined) node.position = { x: node.position.x, y: top };
  });

  flow.onNodeDragStop(() => {
    guideTop.value = undefined;
    save();
  });

  return { guideTop };
}
