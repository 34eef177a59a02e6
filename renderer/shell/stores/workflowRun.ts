// What runs on the canvases, for as long as the pages live. The engine that writes it loads with the canvas pages.
import { computed, shallowReactive } from 'vue';
import type { NodeStatus } from '#common/records/canvas';
import { onLoginEnd } from '../cloud/token';

export type ScheduledStatus = Exclude<NodeStatus, 'idle'> | 'pending';

interface WorkflowRunState {
  /** A whole project runs. One flag for the window: it locks every other project too. */
  workflowRunning: boolean;
  runningProjectId: string | undefined;
  cancelRequested: boolean;
  /** The nodes that run alone. Every change makes a new set. */
  activeSingleRuns: ReadonlySet<string>;
  /** The nodes that went without reference pictures which could not be read */
  refImageWarnings: { nodeId: string; failed: number; total: number }[];
  /** How far each node of the current or last run has come */
  nodeStatuses: ReadonlyMap<string, ScheduledStatus>;
}

export const workflowRun = shallowReactive<WorkflowRunState>({
  workflowRunning: false,
  runningProjectId: undefined,
  cancelRequested: false,
  activeSingleRuns: new Set(),
  refImageWarnings: [],
  nodeStatuses: new Map(),
});

export const anyRunning = computed(() => workflowRun.workflowRunning || workflowRun.activeSingleRuns.size > 0);

/** Nothing more starts; what has started finishes. Answers whether there was a run to stop. */
export function cancelWorkflow(): boolean {
  if (workflowRun.workflowRunning) workflowRun.cancelRequested = true;
  return workflowRun.workflowRunning;
}

/** Also of a project that is deleted while it works. Another may run by the time its last order ends. */
export function endWorkflow(projectId: string): void {
  if (workflowRun.runningProjectId !== projectId) return;
  workflowRun.workflowRunning = false;
  workflowRun.runningProjectId = undefined;
  workflowRun.cancelRequested = false;
}

/** Also of nodes that are deleted while they work: nobody waits for their orders. */
export function endSingleRuns(nodeIds: string[]): void {
  workflowRun.activeSingleRuns = new Set([...workflowRun.activeSingleRuns].filter((id) => !nodeIds.includes(id)));
}

onLoginEnd(cancelWorkflow);
