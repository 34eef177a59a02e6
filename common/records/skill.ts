import type { SkillRunResult } from '../tools';

export type { SkillRunResult };

/** What a model sees of a function. */
export interface FunctionDef {
  name?: string;
  description?: string;
  /** A JSON Schema object. */
  parameters?: Record<string, unknown>;
}

/** A function that agents can call, written in JavaScript. */
export interface Skill {
  id: string;
  name: string;
  description: string;
  function_def: FunctionDef;
  /** The body of an asynchronous function. */
  implementation: string;
  source: string;
  version: string;
  enabled: boolean;
  is_builtin: boolean;
  created_at: string;
}

export type SkillInput = Pick<Skill, 'name' | 'description' | 'function_def' | 'implementation'> &
  Partial<Pick<Skill, 'source' | 'version'>>;
/** What is left out stays as it is. */
export type SkillUpdate = Partial<Pick<Skill, 'name' | 'description' | 'function_def' | 'implementation' | 'enabled'>>;

export type SkillPreset = Pick<Skill, 'id' | 'name' | 'description' | 'function_def' | 'implementation'>;

/** What a file of skills holds for each of them. */
export type SkillExportEntry = Pick<Skill, 'name' | 'description' | 'function_def' | 'implementation' | 'version'>;

export interface SkillImportResult {
  created: Skill[];
  errors: { name: string; reason: string }[];
}
