/*
 * Holds the cloud's list of video models for the current login, and turns a node's loose fields
 * into a video selection.
 */
import type { VideoCatalogModel } from '#common/cloud/video';
import type { NodeData } from '#common/records/canvas';
import type { VideoSelection } from '#common/videoSpecs';
import { cloudClient } from '#shell/cloud/endpoints';
import { currentLogin } from '#shell/cloud/token';

let loaded: { login: number; models: Promise<VideoCatalogModel[]> } | undefined;

/** The cloud's video models, asked for once in each login. A load that failed is not remembered. */
export function loadCatalog(): Promise<VideoCatalogModel[]> {
  // Callers that come while the load is under way share its promise; after a change of login a new
  // load begins.
  if (loaded?.login === currentLogin()) return loaded.models;
  const models = cloudClient.videoCatalog().then((catalog) => (Array.isArray(catalog.models) ? catalog.models : []));
  models.catch(() => {
    // A later login may have put its own load here by now, and that one must stay. The caller
    // still sees the failure, since it holds `models` itself.
    if (loaded?.models === models) loaded = undefined;
  });
  loaded = { login: currentLogin(), models };
  return models;
}

export function selectionOf({
  mode = '',
  duration_seconds,
  resolution = '',
  aspect_ratio = '',
}: NodeData): VideoSelection {
  // "5" becomes 5; a missing, zero or unreadable duration becomes an empty string.
  return { mode, duration: Number(duration_seconds) || '', resolution, aspect_ratio };
}
