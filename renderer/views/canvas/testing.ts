// A canvas for unit tests: the back end in memory, and services that fail on a call that no test expected.
import { expect, vi } from 'vitest';
import type {
  CanvasEdge,
  CanvasEdgeInput,
  CanvasNode,
  CanvasNodeInput,
  CanvasProject,
  CanvasProjectInput,
  NodeData,
} from '#common/records/canvas';
import type { EngineServices } from './engine/executor';
import { createOpenProject } from './project/openProject';

/**
 * Node ids are the keys here, so a test can name its nodes itself and `edges` can refer to them.
 */
export interface TestLayout {
  project?: CanvasProjectInput;
  /** By id */
  nodes: Record<string, [type: string, data?: NodeData]>;
  /**
   * The target's handle comes third because it must be given; the source's may be left out and is
   * then `output`.
   */
  edges?: [source: string, target: string, targetHandle: string, sourceHandle?: string][];
}

const PROJECT: Omit<CanvasProject, 'id'> = {
  title: '画布',
  text_provider_id: 'service',
  text_model_id: 'writer',
  image_provider_id: 'service',
  image_model_id: 'painter',
  vision_provider_id: 'service',
  vision_model_id: 'viewer',
  concurrency: 1,
  system_prompt: '',
  layout_direction: 'LR',
  created_at: '',
  updated_at: '',
};

/**
 * Shared by all back ends of a test file, so ids go on counting from one test to the next. Tests
 * should take an id from the answer instead of expecting a certain number.
 */
let lastId = 0;

/** Stands in for `api.canvas`. A test may replace or add operations. */
export function startTestBackEnd(otherNamespaces = {}) {
  const projects = new Map<string, CanvasProject>();
  const nodes = new Map<string, CanvasNode>();
  const edges = new Map<string, CanvasEdge>();
  // Answers the stored row itself, not a copy; the copying is done in `invoke`.
  const put = <Row extends { id: string }>(table: Map<string, Row>, row: Row) =>
    table.set(row.id, row).get(row.id) as Row;
  const fresh = () => ({ id: `id-${++lastId}`, created_at: '' });

  const createProject = (fields?: CanvasProjectInput) => put(projects, { ...PROJECT, ...fresh(), ...fields });
  // `input` is spread last, so an id from a layout wins over the fresh one, and a size that is
  // given wins over 240 by 0.
  const createNode = (project_id: string, input: CanvasNodeInput & { id?: string }) =>
    put(nodes, { ...fresh(), project_id, width: 240, height: 0, data: {}, ...input });
  const createEdge = (project_id: string, ends: CanvasEdgeInput) => put(edges, { ...fresh(), project_id, ...ends });
  const listNodes = (id: string) => [...nodes.values()].filter(({ project_id }) => project_id === id);
  const listEdges = (id: string) => [...edges.values()].filter(({ project_id }) => project_id === id);

  const operations: Record<string, (...args: never[]) => unknown> = {
    createProject,
    createNode,
    createEdge,
    listNodes,
    listEdges,
    getProject: (id: string) => projects.get(id) ?? null,
    getNode: (id: string) => nodes.get(id) ?? null,
    // An unknown id makes `Object.assign` throw, which the caller of `invoke` gets as a rejection.
    updateProject: (id: string, fields: object) => Object.assign(projects.get(id) as object, fields),
    // Merges the top level only: `data` is replaced as a whole, so whoever writes one key must
    // send the others along.
    updateNode: (id: string, changes: object) =>
      nodes.has(id) ? Object.assign(nodes.get(id) as object, changes) : null,
    deleteProject: (id: string) => projects.delete(id),
    deleteNode: (id: string) => nodes.delete(id),
    deleteEdge: (id: string) => edges.delete(id),
  };
  // Arguments and reply are cloned, so neither side can change the other's records by reference.
  // The operation is looked up at each call, which lets a test replace one in `operations` after
  // the start. A missing one, such as `saveProjectState`, rejects until the test adds it.
  const invoke = vi.fn(async (name: string, ...args: never[]) => {
    const operation = operations[name];
    if (!operation) throw new Error(`No test expected canvas:${name}`);
    return structuredClone(await operation(...structuredClone(args)));
  });
  vi.stubGlobal('api', { ...otherNamespaces, canvas: { invoke } });

  /** Stores a project, and answers its id. */
  function add(layout: TestLayout): string {
    // Calls the functions directly, so that `invoke` records only the calls of the code under
    // test.
    const { id } = createProject(layout.project);
    // A node id counts across projects: a second layout that uses the same id on this back end
    // replaces the first one's node.
    for (const [nodeId, [type, data = {}]] of Object.entries(layout.nodes)) {
      createNode(id, { id: nodeId, type, data, position_x: 0, position_y: 0 });
    }
    for (const [source_node_id, target_node_id, target_handle, source_handle = 'output'] of layout.edges ?? []) {
      createEdge(id, { source_node_id, source_handle, target_node_id, target_handle });
    }
    return id;
  }

  // Cloned, so a change to the opened records reaches the tables only through `invoke`, as
  // `stored` can then prove.
  const open = (id: string) =>
    createOpenProject(
      ...structuredClone<Parameters<typeof createOpenProject>>([
        projects.get(id) as CanvasProject,
        listNodes(id),
        listEdges(id),
      ]),
    );

  return { operations, invoke, add, open, listNodes, listEdges, stored: (nodeId: string) => nodes.get(nodeId)?.data };
}

/** `stored` tells what the back end holds of a node. */
export function openTestProject(layout: TestLayout) {
  const backEnd = startTestBackEnd();
  return { ...backEnd, open: backEnd.open(backEnd.add(layout)) };
}

export function fakeServices(fakes: Partial<EngineServices> = {}): EngineServices {
  const given = { getDataDir: async () => '/data', recordUsage() {}, refreshBalances() {}, ...fakes };
  const unexpected = (name: string) => () => Promise.reject(new Error(`No test expected ${name}`));
  // A service that was not given can be read without harm; only calling it rejects, with its name
  // in the message.
  return new Proxy(given, {
    get: (target, name: string) => target[name as keyof typeof target] ?? unexpected(name),
  }) as EngineServices;
}

/** A model that answers each text when the test says so. `asked` holds the texts in the order of their calls. */
export function heldModel() {
  type Call = { resolve(reply: string): void; reject(error: Error): void };
  // Keyed by the text of the last message. A second call with the same text takes the place of the
  // first, which then can't be answered any more.
  const calls = new Map<string, Call>();
  const callModel: EngineServices['callModel'] = (_model, messages) =>
    new Promise((resolve, reject) => calls.set(String(messages.at(-1)?.content), { resolve, reject }));
  // Waits until the code under test has asked, so a test may answer before the call has been made.
  // It fails if the call doesn't come before the poll's time is up.
  async function called(text: string) {
    await expect.poll(() => calls.has(text), { interval: 1 }).toBe(true);
    return calls.get(text) as Call;
  }
  return {
    services: fakeServices({ callModel }),
    asked: () => [...calls.keys()],
    called,
    // Without a reply of its own, the text "a" is answered with "a!".
    answer: async (text: string, reply = `${text}!`) => (await called(text)).resolve(reply),
    fail: async (text: string, reason: string) => (await called(text)).reject(new Error(reason)),
  };
}
