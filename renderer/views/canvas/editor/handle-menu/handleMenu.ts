/*
 * Opens a menu at a card's output and stores what the user picks there, either a new node joined
 * to the output or an edge to a card on the canvas. The provided click handler puts the output in
 * `opened`, and `shown` derives both lists from it and from the project. `create` and `toggle`
 * pass through `carryOut`, which refuses an entry that is still being stored. Closing drops the
 * output and the highlight together.
 */
import { useVueFlow } from '@vue-flow/core';
import { until } from '@vueuse/core';
import { computed, nextTick, provide, shallowRef, watch } from 'vue';
import { getDefaultNodeData } from '#common/canvasNodeTypes';
import { workflowRun } from '#shell/stores/workflowRun';
import { tellFailure } from '#shell/tellFailure';
import { ON_HANDLE_CLICK } from '../../cards/frame/cardContext';
import type { OpenProject } from '../../project/openProject';
import { type Candidate, type ExistingEntry, findFreeSlot, listCandidates, listExisting, type Output } from './choices';

interface Opened extends Output {
  /** In the window */
  position: { x: number; y: number };
  /** The output that has the focus again afterwards, when a key opened the menu */
  pressed?: HTMLElement;
}

function anchorOf(event: MouseEvent | KeyboardEvent): Pick<Opened, 'position' | 'pressed'> {
  if (event instanceof MouseEvent) return { position: { x: event.clientX, y: event.clientY } };
  // Read while the event is being handled, since the browser clears `currentTarget` afterwards.
  // Only a key sets `pressed`, and `create` later takes it as the sign of keyboard use.
  const pressed = event.currentTarget as HTMLElement;
  const { right, top } = pressed.getBoundingClientRect();
  return { position: { x: right, y: top }, pressed };
}

/** Opens the menu for the outputs of all cards below, and carries out what is chosen in it. */
export function useHandleMenu(open: OpenProject) {
  const flow = useVueFlow();
  const opened = shallowRef<Opened>();
  const litId = shallowRef<string>();
  /** The entries whose choice is being stored: a double click must not make two of anything. */
  const pending = new Set<string>();

  provide(ON_HANDLE_CLICK, (event, nodeId, handle, dataType) => {
    const node = open.getNode(nodeId);
    if (!node || workflowRun.workflowRunning) return;
    event.stopPropagation();
    event.preventDefault();
    opened.value = { node, handle, dataType, ...anchorOf(event) };
  });

  const shown = computed(() => {
    const output = opened.value;
    // A source card that is deleted while its menu is open takes the menu with it.
    if (!output || !open.getNode(output.node.id)) return undefined;
    const { position, dataType: sourceDataType } = output;
    return { position, sourceDataType, candidates: listCandidates(output), existing: listExisting(open, output) };
  });

  function close() {
    opened.value?.pressed?.focus({ preventScroll: true });
    opened.value = undefined;
    litId.value = undefined;
  }
  // Fires at the start of a run and again at its end.
  watch(() => workflowRun.workflowRunning, close);
  flow.onPaneContextMenu(close);

  watch(litId, (id, before) => {
    if (before) flow.updateNode(before, { class: undefined });
    if (id) flow.updateNode(id, { class: 'spotlight' });
  });

  // `entry` is a node type for `create` and a node id for `toggle`, so different entries can be
  // under way at once. The work keeps the output it was given, even if the menu moves to another
  // meanwhile.
  async function carryOut(entry: string, failure: string, work: (output: Opened) => Promise<unknown>) {
    if (!opened.value || pending.has(entry)) return;
    pending.add(entry);
    await work(opened.value).catch(tellFailure(failure));
    pending.delete(entry);
  }

  function connect({ node, handle }: Output, target_node_id: string, target_handle: string) {
    return open.addEdge({ source_node_id: node.id, source_handle: handle, target_node_id, target_handle });
  }

  /** Selecting lifts it above a card that lay there. With the keyboard, the work goes on in it. */
  async function present(id: string, takesFocus: boolean) {
    await nextTick();
    const card = flow.findNode(id);
    if (card) flow.addSelectedNodes([card]);
    if (!card || !takesFocus) return;
    await until(() => card.dimensions.width).toBeTruthy({ flush: 'post' }); // it is hidden until it is measured
    flow.vueFlowRef.value
      ?.querySelector<HTMLElement>(`.vue-flow__node[data-id="${id}"]`)
      ?.focus({ preventScroll: true });
  }

  function create({ type, targetHandle }: Candidate) {
    return carryOut(type, '添加节点失败', async (output) => {
      const created = await open.inOneStep(async () => {
        // A 240 wide source at 100,100 gives 420,100, or 420,220 if another corner is already near
        // there.
        const place = findFreeSlot(open.nodes, output.node);
        const node = await open.addNode({ type, ...place, width: 240, height: 0, data: getDefaultNodeData(type) });
        await connect(output, node.id, targetHandle);
        return node;
      });
      // While this was being stored the user may have opened the menu at another output, which
      // must stay open.
      if (opened.value === output) close();
      // Not awaited, so the entry is free again before the card is measured.
      void present(created.id, Boolean(output.pressed));
    });
  }

  // Leaves the menu open, so several cards can be joined in a row.
  function toggle({ nodeId, targetHandle, edgeId }: ExistingEntry) {
    if (edgeId) return carryOut(nodeId, '删除连线失败', () => open.removeEdge(edgeId));
    return carryOut(nodeId, '连接失败', (output) => connect(output, nodeId, targetHandle));
  }

  function hover(nodeId?: string) {
    litId.value = nodeId;
  }

  return { shown, create, toggle, hover, close };
}
