// A project with its nodes and edges, as editor, cards and engine share it. Each of its functions that change something
// asks the back end first, and the change shows when the reply has come.
import { computed, shallowReactive } from 'vue';
import { withoutKeys } from '#common/canvasNodeTypes';
import type {
  CanvasEdge,
  CanvasEdgeInput,
  CanvasNode,
  CanvasNodeInput,
  CanvasProject,
  NodeData,
  NodePosition,
} from '#common/records/canvas';
import { endSingleRuns, endWorkflow } from '#shell/stores/workflowRun';

/** What the editor lays over a node's data for its card. None of it is stored. */
const VIEW_KEYS = ['nodeId', 'projectId', 'locked', 'nodeIndex'];

export interface Graph {
  /**
   * Oldest first. The list is replaced only when a node comes or goes; each node stays the same reactive record, whose
   * `data` is replaced by every write.
   */
  readonly nodes: readonly CanvasNode[];
  /** Oldest first, which is the order in which texts and pictures arrive at a node */
  readonly edges: readonly CanvasEdge[];
  getNode(id: string): CanvasNode | undefined;
}

export interface OpenProject extends Graph {
  project: CanvasProject;
  /**
   * Sets and removes keys in the node's newest data. Writes to one node wait for each other, so those who name only
   * their own keys never undo another's. Writes nothing when nothing would change, or when the node is gone.
   * A function is asked for the keys when its turn has come.
   */
  patchNodeData(
    id: string,
    set: NodeData | ((newest: NodeData) => NodeData),
    unset?: (keyof NodeData)[],
  ): Promise<void>;
  /** What is on screen and not stored, such as a text that is being typed, or whose save failed: each function stores it. */
  readonly drafts: Set<() => Promise<void>>;
  /** Settles when all that the user has changed so far is stored, and fails with the reason when some of it is not. */
  storeEdits(): Promise<void>;
  addNode(input: CanvasNodeInput): Promise<CanvasNode>;
  /** Its edges and files go with it. */
  removeNode(id: string): Promise<void>;
  updateNodePositions(positions: NodePosition[]): Promise<void>;
  addEdge(input: CanvasEdgeInput): Promise<CanvasEdge>;
  removeEdge(id: string): Promise<void>;
  /** The edges that leave one output */
  removeEdgesByHandle(nodeId: string, handle: string): Promise<void>;
  /** Writes the positions and data of all nodes as they are here. */
  saveState(): Promise<void>;
  /** For work that adds or removes many: the editor shows them together when it ends. */
  inOneStep<Result>(work: () => Promise<Result>): Promise<Result>;
  readonly isInStep: boolean;
  /**
   * Until the answered function is called, these records stay the project's own, whatever the pages show: opening it
   * again finds them. A node that is named counts as being worked on, and keeps its status then.
   */
  hold(nodeId?: string): () => void;
  isWorkingOn(nodeId: string): boolean;
  /** The project was deleted: without nodes, nothing more of it starts or is written. */
  empty(): void;
}

const held = new Map<string, OpenProject>();

export function getHeldProject(projectId: string): OpenProject | undefined {
  return held.get(projectId);
}

function useHolds(getOpen: () => OpenProject) {
  const holds = new Set<{ nodeId?: string }>();
  return {
    hold(nodeId?: string) {
      const open = getOpen();
      const hold = { nodeId };
      if (!holds.size) held.set(open.project.id, open); // a later hold must not bring back a deleted project
      holds.add(hold);
      return () => {
        holds.delete(hold);
        if (!holds.size && held.get(open.project.id) === open) held.delete(open.project.id);
      };
    },
    isWorkingOn: (nodeId: string) => [...holds].some((hold) => hold.nodeId === nodeId),
  };
}

async function writeNodeData(
  node: CanvasNode | undefined,
  patch: Parameters<OpenProject['patchNodeData']>[1],
  unset: string[],
) {
  if (!node) return;
  const set = typeof patch === 'function' ? patch(node.data) : patch;
  const text = JSON.stringify(withoutKeys({ ...node.data, ...set }, [...unset, ...VIEW_KEYS]));
  if (text === JSON.stringify(withoutKeys(node.data, VIEW_KEYS))) return;
  const stored = await api.canvas.invoke('updateNode', node.id, { data: JSON.parse(text) });
  if (stored) node.data = stored.data;
}

export function createOpenProject(project: CanvasProject, nodes: CanvasNode[], edges: CanvasEdge[]): OpenProject {
  const state = shallowReactive({
    project,
    nodes: nodes.map((node): CanvasNode => shallowReactive(node)),
    edges,
    steps: 0,
  });
  const nodesById = computed(() => new Map(state.nodes.map((node) => [node.id, node])));
  /** For each node the last of those that are under way */
  const writes = new Map<string, Promise<void>>();

  const open: OpenProject = {
    get project() {
      return state.project;
    },
    set project(changed) {
      state.project = changed;
    },
    get nodes() {
      return state.nodes;
    },
    get edges() {
      return state.edges;
    },
    get isInStep() {
      return state.steps > 0;
    },
    getNode: (id) => nodesById.value.get(id),
    ...useHolds(() => open),

    patchNodeData(id, set, unset = []) {
      const release = open.hold();
      const turn = Promise.allSettled([writes.get(id)]);
      const written = turn
        .then(() => writeNodeData(open.getNode(id), set, unset))
        .finally(() => {
          if (writes.get(id) === written) writes.delete(id);
          release();
        });
      writes.set(id, written);
      return written;
    },

    drafts: new Set(),

    async storeEdits() {
      await Promise.all([...open.drafts].map((store) => store()));
      await Promise.all(writes.values());
    },

    async addNode(input) {
      const created = await api.canvas.invoke('createNode', project.id, JSON.parse(JSON.stringify(input)));
      const node = shallowReactive(created);
      state.nodes = [...state.nodes, node];
      return node;
    },

    async removeNode(id) {
      await api.canvas.invoke('deleteNode', id);
      state.edges = state.edges.filter((edge) => edge.source_node_id !== id && edge.target_node_id !== id);
      state.nodes = state.nodes.filter((node) => node.id !== id);
      endSingleRuns([id]);
    },

    async updateNodePositions(positions) {
      await api.canvas.invoke('updateNodePositions', positions);
      for (const { id, position_x, position_y } of positions) {
        Object.assign(open.getNode(id) ?? {}, { position_x, position_y });
      }
    },

    async addEdge(input) {
      const edge = await api.canvas.invoke('createEdge', project.id, input);
      state.edges = [...state.edges, edge];
      return edge;
    },

    async removeEdge(id) {
      await api.canvas.invoke('deleteEdge', id);
      state.edges = state.edges.filter((edge) => edge.id !== id);
    },

    removeEdgesByHandle: (nodeId, handle) =>
      open.inOneStep(async () => {
        const leaving = state.edges.filter((edge) => edge.source_node_id === nodeId && edge.source_handle === handle);
        for (const { id } of leaving) await open.removeEdge(id);
      }),

    async saveState() {
      const saved = state.nodes.map(({ id, position_x, position_y, data }) => ({ id, position_x, position_y, data }));
      await api.canvas.invoke('saveProjectState', project.id, saved);
    },

    async inOneStep(work) {
      const release = open.hold();
      state.steps += 1;
      try {
        return await work();
      } finally {
        state.steps -= 1;
        release();
      }
    },

    empty() {
      endWorkflow(project.id);
      endSingleRuns(state.nodes.map(({ id }) => id));
      state.edges = [];
      state.nodes = [];
      held.delete(project.id);
    },
  };
  return open;
}
