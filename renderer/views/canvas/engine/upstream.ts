// What arrives at a node along its edges, always in the order of the edges.
import { type DataType, DYNAMIC_OUTPUT_PREFIX, getHandleType, getNodeTypeDef } from '#common/canvasNodeTypes';
import { textOf } from '#common/loose';
import type { CanvasNode, NodeData } from '#common/records/canvas';
import type { Graph } from '../project/openProject';

export interface Upstream {
  texts: string[];
  /** Those of `texts` that say what is wanted, */
  demandTexts: string[];
  /** and those that describe a picture */
  recognitionTexts: string[];
  /** Data URLs, or paths relative to the data directory */
  images: string[];
}

function outputOf({ type, data }: CanvasNode, handle: string, dataType: DataType): string | undefined {
  const isItem = ({ id }: { id: string }) => handle === DYNAMIC_OUTPUT_PREFIX + id;
  if (type === 'promptSlice') return data.rows?.find(isItem)?.text;
  if (type === 'storyboard') return data.shots?.find(isItem)?.prompt;
  if (type === 'videoFrames') return data.frames?.find(isItem)?.path;
  if (dataType === 'text') return data.result || data.outputContent || data.text;
  return data.result_path || data.image_path || data.image_data;
}

/** The edges into a node whose source gives something of that data type now */
function arrivals(graph: Graph, nodeId: string, dataType: 'text' | 'image') {
  return graph.edges.flatMap((edge) => {
    const source = edge.target_node_id === nodeId && graph.getNode(edge.source_node_id);
    if (!source || getHandleType(source.type, edge.source_handle, 'output') !== dataType) return [];
    const value = outputOf(source, edge.source_handle, dataType);
    return value && typeof value === 'string' ? { edge, source, value } : [];
  });
}

const valuesOf = (arrived: { value: string }[]) => arrived.map(({ value }) => value);

export function getUpstreamData(graph: Graph, nodeId: string): Upstream {
  const texts = arrivals(graph, nodeId, 'text');
  return {
    texts: valuesOf(texts),
    demandTexts: valuesOf(texts.filter(({ source }) => source.type !== 'imageRecognition')),
    recognitionTexts: valuesOf(texts.filter(({ source }) => source.type === 'imageRecognition')),
    images: valuesOf(arrivals(graph, nodeId, 'image')),
  };
}

export function getUpstreamImagesByHandle(graph: Graph, nodeId: string, handle: string): string[] {
  return valuesOf(arrivals(graph, nodeId, 'image').filter(({ edge }) => edge.target_handle === handle));
}

/** The nodes at "image-input" that hold a picture now. Single frames of a video are none of them. */
export function getUpstreamImageSources(graph: Graph, nodeId: string): { nodeId: string; handle: string }[] {
  return arrivals(graph, nodeId, 'image')
    .filter(({ edge, source }) => edge.target_handle === 'image-input' && !getNodeTypeDef(source.type)?.dynamicOutputs)
    .map(({ edge }) => ({ nodeId: edge.source_node_id, handle: edge.source_handle }));
}

/** The data of the first node at an input */
export function getUpstreamNodeData(graph: Graph, nodeId: string, handle: string): NodeData | undefined {
  const edge = graph.edges.find((edge) => edge.target_node_id === nodeId && edge.target_handle === handle);
  return edge && graph.getNode(edge.source_node_id)?.data;
}

/** The addresses of the video at "video-input", to be tried in turn: the cloud's lasts a day, a file may be deleted. */
export function getUpstreamVideo(graph: Graph, nodeId: string): string[] {
  const data = getUpstreamNodeData(graph, nodeId, 'video-input');
  return [data?.video_path, data?.video_url, data?.result_path].flatMap((address) => address || []);
}

/** The texts that arrive take the place of the node's own. */
export function upstreamTextOr({ texts }: Upstream, own: unknown): string {
  return (texts.join('\n') || textOf(own)).trim();
}
