// The layout library by itself, for the page.
import { Graph, layout } from '@dagrejs/dagre';
import type { LayOutAlone } from './studioInPage';

/**
 * dagre writes positions into the graph, which is dropped: just the time counts. The copied size
 * keeps it from changing the caller's objects.
 */
const layOutAlone: LayOutAlone = (sizes, edges) => {
  const graph = new Graph();
  graph.setGraph({ rankdir: 'LR', nodesep: 60, ranksep: 120 });
  for (const { id, ...size } of sizes) graph.setNode(id, size);
  for (const { source, target } of edges) graph.setEdge(source, target, {});
  layout(graph);
};

Object.assign(window, { layOutAlone });
