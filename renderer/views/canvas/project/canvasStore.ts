import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import type { CanvasNode, CanvasProject, CanvasProjectInput } from '#common/records/canvas';
import { useRecordList } from '#shell/stores/recordList';
import { resumeOrders } from '../engine/runs';
import { ENGINE_SERVICES } from '../engine/services';
import { createOpenProject, getHeldProject, type OpenProject } from './openProject';

async function readProject(id: string): Promise<OpenProject | undefined> {
  const [project, nodes, edges] = await Promise.all([
    api.canvas.invoke('getProject', id),
    api.canvas.invoke('listNodes', id),
    api.canvas.invoke('listEdges', id),
  ]);
  return project ? createOpenProject(project, nodes, edges) : undefined;
}

/** Since a new sign-in the back end may be fetching what a card had given up: records that were held don't know of it. */
async function noteOrdersTakenUp(held: OpenProject) {
  for (const node of held.nodes) {
    if (node.data.status !== 'error' || !node.data.order_id) continue;
    const stored = await api.canvas.invoke('getNode', node.id);
    if (stored?.data.status === 'running') node.data = stored.data;
  }
}

/**
 * Runs live in the pages alone, so the store keeps "running" and "blocked" when the window closes during one. The cards
 * show at once that it has ended, even where that cannot be stored.
 */
function resetInterrupted(open: OpenProject, waiting: CanvasNode[]) {
  for (const node of open.nodes) {
    const { status } = node.data;
    if (status !== 'running' && status !== 'blocked') continue;
    if (waiting.includes(node) || open.isWorkingOn(node.id)) continue;
    node.data = { ...node.data, status: 'idle', error: '' };
    api.canvas.invoke('updateNode', node.id, { data: node.data }).catch(() => {}); // the next opening resets it again
  }
}

/** The canvas projects, and the one that the editor shows. Nodes and edges are changed through `opened`. */
export const useCanvasStore = defineStore('canvas', () => {
  const list = useRecordList<CanvasProject, CanvasProjectInput, CanvasProjectInput>({
    list: () => api.canvas.invoke('listProjects'),
    create: (fields) => api.canvas.invoke('createProject', fields),
    update: (id, fields) => api.canvas.invoke('updateProject', id, fields),
    delete: (id) => api.canvas.invoke('deleteProject', id),
  });
  const opened = shallowRef<OpenProject>();
  const currentProject = computed(() => opened.value?.project);
  let latestLoad = 0;

  /** The project's records, while it is shown or worked on */
  function findOpen(id: string): OpenProject | undefined {
    return getHeldProject(id) ?? (currentProject.value?.id === id ? opened.value : undefined);
  }

  /** Answers nothing for an id that names no project, and when a later load has begun meanwhile. */
  async function loadProject(id: string): Promise<OpenProject | undefined> {
    const load = ++latestLoad;
    const held = getHeldProject(id);
    if (held) await noteOrdersTakenUp(held);
    const read = held ?? (await readProject(id));
    if (!read || load !== latestLoad) return undefined;
    const open = getHeldProject(id) ?? read; // work on it may have begun during the reading
    const waiting = resumeOrders(open, ENGINE_SERVICES);
    resetInterrupted(open, waiting);
    opened.value = open;
    return open;
  }

  function reset() {
    opened.value = undefined;
  }

  async function updateProject(id: string, fields: CanvasProjectInput) {
    const project = await list.update(id, fields);
    const open = findOpen(id);
    if (project && open) open.project = project;
    return project;
  }

  async function deleteProject(id: string) {
    await list.remove(id);
    findOpen(id)?.empty();
    if (currentProject.value?.id === id) reset();
  }

  async function duplicateProject(id: string) {
    const copy = await api.canvas.invoke('duplicateProject', id);
    list.records.value = [copy, ...list.records.value];
  }

  return {
    projects: list.records,
    opened,
    currentProject,
    fetchProjects: list.load,
    createProject: list.create,
    updateProject,
    deleteProject,
    duplicateProject,
    loadProject,
  };
});
