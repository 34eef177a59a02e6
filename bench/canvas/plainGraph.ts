// Runs in the page: the graph widget and its minimap with cards that hold nothing but a name and their handles.
import { Handle, Position, useVueFlow, VueFlow } from '@vue-flow/core';
import { MiniMap } from '@vue-flow/minimap';
import { type Component, createApp, type FunctionalComponent, h } from 'vue';

type PlainNode = { id: string; position: { x: number; y: number } };
type PlainEdge = { id: string; source: string; target: string };

const CARD_STYLE = 'width: 260px; height: 200px; padding: 12px; border: 1px solid gray; background: white';

const PlainCard: FunctionalComponent<{ id: string }> = ({ id }) =>
  h('div', { style: CARD_STYLE }, [
    id,
    h(Handle, { type: 'target', position: Position.Left }),
    h(Handle, { type: 'source', position: Position.Right }),
  ]);
PlainCard.inheritAttrs = false;

/** Covers the page's content area, and answers what takes it away again. */
function showPlainGraph(nodes: PlainNode[], edges: PlainEdge[]): () => void {
  const host = document.createElement('div');
  host.style.cssText = 'position: fixed; inset: 82px 0 0 176px; background: white';
  document.body.append(host);
  const app = createApp({
    setup() {
      const flow = useVueFlow();
      flow.onNodesInitialized(() => flow.fitView({ padding: 0.2 }));
      const options = { nodes, edges, nodeTypes: { default: PlainCard }, minZoom: 0.01 };
      return () => h(VueFlow as Component, options, () => h(MiniMap, { pannable: true, zoomable: true }));
    },
  });
  app.mount(host);
  return () => {
    app.unmount();
    host.remove();
  };
}

export type ShowPlainGraph = typeof showPlainGraph;
Object.assign(window, { showPlainGraph });
