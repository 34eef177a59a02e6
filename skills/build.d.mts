/** Writes the icon libraries into `templates/icons` of the given skill folder. */
export function buildIcons(skillFolder: string): void;
export function buildTools(skillFolder: string): Promise<void>;
export function copyContent(skillFolder: string): void;
export function buildSkills(root: string): Promise<void>;
