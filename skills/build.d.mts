export function buildTools(skillFolder: string): Promise<void>;
export function buildSkills(root: string): Promise<void>;
