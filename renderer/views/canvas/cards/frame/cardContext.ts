// What the editor gives to every card.
import { type InjectionKey, inject } from 'vue';
import type { DataType } from '#common/canvasNodeTypes';
import type { NodeData } from '#common/records/canvas';
import type { OpenProject } from '../../project/openProject';

/** The one prop of a card: its node's data, and over it what the editor knows. */
export interface CardData extends NodeData {
  nodeId: string;
  projectId: string;
  /** A whole workflow runs, in whichever project. Single nodes that run lock nothing. */
  locked: boolean;
  /** Its number among the nodes of its type */
  nodeIndex: number;
}

export const OPEN_PROJECT: InjectionKey<OpenProject> = Symbol('openProject');

export const NODE_NUMBERS: InjectionKey<{ readonly value: Map<string, number> }> = Symbol('nodeNumbers');

/** Called when an output is clicked, or pressed by key. Where nobody provides it, that does nothing. */
export const ON_HANDLE_CLICK: InjectionKey<
  (event: MouseEvent | KeyboardEvent, nodeId: string, handleId: string, dataType: DataType) => void
> = Symbol('onHandleClick');

export function useOpenProject(): OpenProject {
  const open = inject(OPEN_PROJECT);
  if (!open) throw new Error('This component belongs in the canvas editor');
  return open;
}
