// What a store holds before the user writes anything. Every open runs all of them; each decides whether it has to add.
import { seedCreativeTemplatePresets } from './templates/defaultCategory.js';

export function runSeeders(): void {
  seedCreativeTemplatePresets();
}
