import { useVueFlow, type XYPosition } from '@vue-flow/core';
import { h, nextTick } from 'vue';
import { getDefaultNodeData, NODE_TYPE_DEFS } from '#common/canvasNodeTypes';
import type { MenuEntry } from '#shell/controls/overlays/menu';
import { tellFailure } from '#shell/tellFailure';
import { useOpenProject } from '../cards/frame/cardContext';

/** The entries that add a node. `place` tells where its corner goes. */
export function useNodeMenu(place: () => XYPosition): MenuEntry[] {
  const open = useOpenProject();
  const flow = useVueFlow();

  async function addNode(type: string) {
    const { x, y } = place();
    const { id } = await open.addNode({ type, position_x: x, position_y: y, data: getDefaultNodeData(type) });
    await nextTick();
    const shown = flow.findNode(id);
    if (shown) flow.addSelectedNodes([shown]); // which also lifts it above a card that lay there
  }

  return NODE_TYPE_DEFS.map(({ type, label, color }) => ({
    label,
    icon: () => h('i', { class: 'size-2 flex-none rounded-full', style: { background: color } }),
    select: () => addNode(type).catch(tellFailure('添加节点失败')),
  }));
}
