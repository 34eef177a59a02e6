// What a store holds before the user writes anything. Every open runs all of them; each decides whether it has to add.
import { seedBuiltinSkillPresets } from './agent/function-skills/skills';
import { seedPresetPersonas } from './records/personas';
import { seedBuiltinPresets } from './records/promptPresets';
import { seedCreativeTemplatePresets } from './templates/categories';

export function runSeeders(): void {
  seedPresetPersonas();
  seedBuiltinPresets();
  seedBuiltinSkillPresets();
  seedCreativeTemplatePresets();
}
