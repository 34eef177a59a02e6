/*
 * Creates the folder of a new project with its subfolders and a README. All checks come before the
 * first write, so a refused name, format or existing folder leaves nothing behind.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { CANVAS_FORMATS } from '../shared/canvasFormats';
import { utcDate } from '../shared/tool';
import { normalizeFormat } from './names';

/**
 * Each key becomes a folder and each value its line in the README, so a new entry here is enough
 * for both.
 */
const FOLDERS = {
  svg_output: 'raw SVG output',
  svg_final: 'finalized SVG output',
  images: 'presentation assets',
  notes: 'speaker notes',
  templates: 'project templates',
  sources: 'source materials',
  exports: 'generated PPTX files',
};

export function initProject(projectName: string, canvasFormat: string, baseDir: string): string {
  // With a separator in it, a name such as "../deck" would lead join out of the base folder.
  if (/[/\\]/.test(projectName)) throw new Error(`Project name must not contain "/" or "\\": ${projectName}`);
  // The folder's name gets the normalized key, not the word as typed: "XHS" becomes "xiaohongshu".
  const key = normalizeFormat(canvasFormat);
  const canvas = CANVAS_FORMATS.get(key);
  if (!canvas) {
    const available = [...CANVAS_FORMATS.keys()].join(', ');
    throw new Error(`Unsupported canvas format: ${canvasFormat} (available: ${available})`);
  }
  const date = utcDate(new Date());
  const path = join(baseDir, `${projectName}_${key}_${date}`);
  // Needed because the recursive mkdirSync below accepts an existing folder, and the README in it
  // would then be overwritten.
  if (existsSync(path)) throw new Error(`Project directory already exists: ${path}`);

  for (const folder of Object.keys(FOLDERS)) mkdirSync(join(path, folder), { recursive: true });
  const directories = Object.entries(FOLDERS).map(([folder, description]) => `- \`${folder}/\`: ${description}`);
  const readme = [
    `# ${projectName}`,
    '',
    `- Canvas format: ${key}`,
    `- Created: ${date}`,
    '',
    '## Directories',
    '',
    ...directories,
    '',
  ];
  writeFileSync(join(path, 'README.md'), readme.join('\n'));
  console.log(`Project created: ${path}`);
  console.log(`Canvas: ${canvas.name} (${canvas.width}x${canvas.height})`);
  return path;
}
