// What a store holds before the user writes anything. Every open runs all of them; each decides whether it has to add.
import { seedBuiltinSkillPresets } from './agent/skills.js';
import { seedPresetPersonas } from './records/personas.js';
import { seedBuiltinPresets } from './records/promptPresets.js';
import { seedCreativeTemplatePresets } from './templates/defaultCategory.js';

export function runSeeders(): void {
  seedPresetPersonas();
  seedBuiltinPresets();
  seedBuiltinSkillPresets();
  seedCreativeTemplatePresets();
}
