// A file in a project's folder stays for as long as anything needs it, whoever made it, and goes with the last that does.
import { rmSync } from 'node:fs';
import { rmdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { contentOf, makerOf } from '#common/canvasFileNames';
import { getDefaultNodeData, NODE_TYPE_DEFS } from '#common/canvasNodeTypes';
import type { NodeData } from '#common/records/canvas';
import { pathIn } from '#main/core/files';
import { getDataDir } from '#main/core/installation/dataDir';
import { getDatabase } from '#main/core/store/database';
import { getAbsolutePath } from '#main/files/paths';
import { removeSavedFile } from '#main/files/removal';
import { removeByRelativePath } from '#main/gallery/archive';
import { projectFolder, toRelativePath } from './folders';
import { getProject } from './projects';

/** Under which a node's data names files */
const FILE_KEYS = ['result_path', 'image_path', 'video_path', 'frames'] as const;

const SHOW_ONLY_THEIR_OWN = ['text2img', 'img2img', 'aiVideo'];
/** Cards of these types show no file that another has made. Many hold long texts, which would take long to search. */
const TYPES_WITHOUT_OTHERS = NODE_TYPE_DEFS.map(({ type }) => type).filter((type) => {
  const data = getDefaultNodeData(type);
  return SHOW_ONLY_THEIR_OWN.includes(type) || FILE_KEYS.every((key) => data[key] === undefined);
});

const FIND_NEED = `
  -- "图片创作" or "视频创作" lists it, or will once it is written.
  SELECT 1 FROM image_generations WHERE id = @id
  UNION ALL SELECT 1 FROM video_generations WHERE id IN (@id, @unnumbered) AND is_deleted = 0
  -- A card keeps its earlier cut-outs.
  UNION ALL SELECT 1 FROM matting_tasks JOIN canvas_nodes ON canvas_nodes.id = canvas_node_id WHERE matting_tasks.id = @id
  -- A character or a card shows it.
  UNION ALL SELECT 1 FROM canvas_characters WHERE project_id = @projectId AND instr(ref_image_path, @name) > 0
  UNION ALL SELECT 1 FROM canvas_nodes WHERE project_id = @projectId
    AND (id = @maker OR type NOT IN (${TYPES_WITHOUT_OTHERS.map((type) => `'${type}'`)})) AND instr(data, @name) > 0`;

function withoutNeeded(projectId: string, names: string[]): string[] {
  const need = getDatabase().prepare<object, 1>(FIND_NEED);
  return names.filter((name) => {
    const id = contentOf(name);
    const unnumbered = id.replace(/-\d+$/, ''); // a video gets a number where its name is taken
    return !need.get({ projectId, name, id, unnumbered, maker: makerOf(name) });
  });
}

/** One thing that cannot be removed must not keep the others. */
export function attempt(step: () => unknown): void {
  try {
    step();
  } catch (error) {
    console.warn('[Canvas] Cleaning up failed:', error);
  }
}

/** Removes those of a project's files that nothing needs, with their places in the gallery. Never fails. */
export function removeUnneeded(projectId: string, names: string[]): void {
  if (!names.length) return;
  const remove = getDatabase().transaction(() => {
    for (const name of withoutNeeded(projectId, names)) {
      attempt(() => removeByRelativePath(toRelativePath(projectId, name)));
      attempt(() => rmSync(pathIn(projectFolder(projectId), name), { recursive: true, force: true }));
    }
  });
  attempt(remove);
}

/** To be called when a card has changed from `before` to `now`, or is gone. */
export function releaseFiles(projectId: string, before: NodeData, now: NodeData = {}): void {
  const shown = filesIn(now);
  removeUnneeded(
    projectId,
    filesIn(before).filter((name) => !shown.includes(name)),
  );
}

/** What stands at the ends of its paths */
function filesIn(data: NodeData): string[] {
  return JSON.stringify(FILE_KEYS.map((key) => data[key])).match(/(?<=[\\/])[^\\/"]+(?=")/g) ?? [];
}

/**
 * For a creation that is deleted, wherever it was made. With its last file the folder of a deleted project goes too. That
 * of another may be about to be filled.
 */
export async function removeCreationFile(path: string): Promise<void> {
  const project = projectOf(path);
  if (project && !withoutNeeded(project, [basename(path)]).length) return;
  await removeSavedFile(path);
  if (project && !getProject(project)) await rmdir(dirname(getAbsolutePath(path))).catch(() => {}); // others are left
}

/** The project in whose folder a file lies; empty for any other file */
function projectOf(path: string): string {
  const folder = dirname(getAbsolutePath(path));
  return dirname(folder) === join(getDataDir(), 'canvas') ? basename(folder) : '';
}
