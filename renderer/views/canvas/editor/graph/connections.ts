import { type Connection, useVueFlow } from '@vue-flow/core';
import type { CanvasEdgeInput } from '#common/records/canvas';
import { workflowRun } from '#shell/stores/workflowRun';
import { tellFailure } from '#shell/tellFailure';
import type { OpenProject } from '../../project/openProject';
import { canConnect } from './rules';

function endsOf({ source, sourceHandle, target, targetHandle }: Connection): CanvasEdgeInput {
  return {
    source_node_id: source,
    source_handle: sourceHandle || 'output',
    target_node_id: target,
    target_handle: targetHandle || 'input',
  };
}

/** The widget only asks for edges to come and go. They do when the store has done it, and never during a run. */
export function useConnections(open: OpenProject) {
  const flow = useVueFlow();

  /** The widget asks this of stored edges too, which have an id. Refused, they would vanish and still feed the run. */
  function isValidConnection(connection: Connection): boolean {
    return 'id' in connection || (!workflowRun.workflowRunning && canConnect(open, endsOf(connection)));
  }

  flow.onConnect((connection) => {
    if (isValidConnection(connection)) open.addEdge(endsOf(connection)).catch(tellFailure('连接失败'));
  });

  flow.onEdgesChange((changes) => {
    flow.applyEdgeChanges(changes.filter(({ type }) => type === 'select'));
    const removed = changes.flatMap((change) => (change.type === 'remove' ? change.id : []));
    if (!removed.length || workflowRun.workflowRunning) return;
    open.inOneStep(() => Promise.all(removed.map((id) => open.removeEdge(id)))).catch(tellFailure('删除连线失败'));
  });

  return { isValidConnection };
}
