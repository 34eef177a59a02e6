/*
 * Turns lines drawn in the Vue Flow widget into edges of the open project. The check that callers
 * receive is asked again on connecting, so a run that has begun since still prevents the edge.
 */
import { type Connection, useVueFlow } from '@vue-flow/core';
import type { CanvasEdgeInput } from '#common/records/canvas';
import { workflowRun } from '#shell/stores/workflowRun';
import { tellFailure } from '#shell/tellFailure';
import type { OpenProject } from '../../project/openProject';
import { canConnect } from './rules';

/**
 * A missing or empty handle gets the default name, as the rules look up data types by handle name.
 */
function endsOf({ source, sourceHandle, target, targetHandle }: Connection): CanvasEdgeInput {
  return {
    source_node_id: source,
    source_handle: sourceHandle || 'output',
    target_node_id: target,
    target_handle: targetHandle || 'input',
  };
}

/** A dragged line becomes an edge when the store has taken it, and never during a run. */
export function useConnections(open: OpenProject) {
  const flow = useVueFlow();

  function isValidConnection(connection: Connection): boolean {
    return !workflowRun.workflowRunning && canConnect(open, endsOf(connection));
  }

  flow.onConnect((connection) => {
    if (isValidConnection(connection)) open.addEdge(endsOf(connection)).catch(tellFailure('连接失败'));
  });

  return { isValidConnection };
}
