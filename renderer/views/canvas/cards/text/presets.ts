import { usePromptPresetStore } from '#shell/stores/promptPresets';
import type { Graph } from '../../project/openProject';

let isLoading = false;

/** Cards that appear together share one load. When it fails, what the store had is shown. */
export function reloadPresets(): void {
  if (isLoading) return;
  isLoading = true;
  usePromptPresetStore()
    .fetchAll()
    .catch((error) => console.warn('[Canvas] The presets could not be loaded:', error))
    .finally(() => {
      isLoading = false;
    });
}

/** The first connection to a node that rewrites texts or makes pictures tells what the text is for. */
export function presetTypeOf(graph: Graph, nodeId: string): 'text' | 'image_gen' {
  const decisive = graph.edges
    .filter((edge) => edge.source_node_id === nodeId)
    .map((edge) => graph.getNode(edge.target_node_id)?.type)
    .find((type) => type === 'aiText' || type === 'text2img' || type === 'img2img');
  return decisive === 'aiText' ? 'text' : 'image_gen';
}
