/*
 * Reports on a project folder without changing it. One function judges whether the folder has what
 * a project needs, and the other collects facts about it, joining those read from its name with
 * those found on disk. A missing folder is an answer for the first, not an exception.
 */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { listPages } from '../shared/pages';
import { type NameParts, parseProjectName } from './names';

interface Validation {
  /**
   * Depends on the errors alone; a project with warnings is still valid.
   */
  valid: boolean;
  errors: string[];
  warnings: string[];
}

interface ProjectInfo extends NameParts {
  path: string;
  exists: boolean;
  svgCount: number;
  hasSpec: boolean;
  /**
   * True for an empty folder too, in which case the count is 0.
   */
  hasSource: boolean;
  sourceCount: number;
}

function hasDesignSpec(projectPath: string): boolean {
  return ['design_spec.md', 'design_specification.md'].some((name) => existsSync(join(projectPath, name)));
}

export function validateProject(projectPath: string): Validation {
  // Returns at once, since the later checks would only repeat that everything is missing.
  if (!existsSync(projectPath)) {
    return { valid: false, errors: [`Project directory does not exist: ${projectPath}`], warnings: [] };
  }
  if (!statSync(projectPath).isDirectory()) {
    return { valid: false, errors: [`Not a valid directory: ${projectPath}`], warnings: [] };
  }
  const errors: string[] = [];
  const warnings: string[] = [];
  if (!existsSync(join(projectPath, 'README.md'))) errors.push('Missing required file: README.md');
  if (!hasDesignSpec(projectPath)) warnings.push('Missing design specification file (suggested: design_spec.md)');
  const pages = join(projectPath, 'svg_output');
  // Missing pages are an error, but a folder without pages is just a warning, as in a project
  // newly created.
  if (!existsSync(pages)) errors.push('Missing svg_output directory');
  else if (!listPages(pages).length) warnings.push('svg_output directory is empty');
  // The path is resolved first, so that "." is judged by the folder's real name. Eight digits are
  // enough; whether they form a date is not checked.
  if (!/_\d{8}$/.test(basename(resolve(projectPath)))) {
    warnings.push('Directory name missing date suffix (_YYYYMMDD)');
  }
  return { valid: !errors.length, errors, warnings };
}

export function getProjectInfo(projectPath: string): ProjectInfo {
  const sources = join(projectPath, 'sources');
  return {
    path: projectPath,
    ...parseProjectName(basename(resolve(projectPath))),
    exists: existsSync(projectPath),
    svgCount: listPages(join(projectPath, 'svg_output')).length,
    hasSpec: hasDesignSpec(projectPath),
    hasSource: existsSync(sources),
    sourceCount: countFiles(sources),
  };
}

/**
 * Counts only what lies directly in the folder, leaving out subfolders and their content. A folder
 * that cannot be read, or is not there, counts as 0.
 */
function countFiles(folder: string): number {
  try {
    return readdirSync(folder, { withFileTypes: true }).filter((entry) => !entry.isDirectory()).length;
  } catch {
    return 0;
  }
}
