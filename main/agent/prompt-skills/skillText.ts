// What the text of a `SKILL.md` says about its skill, and the folder name that follows from it.

interface FrontMatter {
  name: string;
  description: string;
  version: string;
}

const BLOCK_SCALARS = ['>', '|', '>-', '|-'];

/** Each key is read from its own line, so that text which is no proper YAML still has a name. */
export function parseFrontmatter(text: string): FrontMatter {
  const frontMatter = /^---\s*\n([\s\S]*?)\n---/.exec(text)?.[1] ?? '';
  const description = valueOfKey(frontMatter, 'description') ?? '';
  return {
    name: valueOfKey(frontMatter, 'name') ?? '',
    description: BLOCK_SCALARS.includes(description) ? blockOf(frontMatter, 'description') : description,
    version: (valueOfKey(frontMatter, 'version') ?? '').replace(/^(["'])(.*)\1$/, '$2'),
  };
}

function valueOfKey(text: string, key: string): string | undefined {
  return new RegExp(`^${key}:\\s*(.+)$`, 'm').exec(text)?.[1]?.trim();
}

/** The indented lines below a key, as one line. */
function blockOf(text: string, key: string): string {
  const lines = text.split('\n');
  const below = lines.slice(lines.findIndex((line) => line.startsWith(`${key}:`)) + 1);
  const block = below.slice(below.findIndex((line) => line.trim()));
  const end = block.findIndex((line) => !/^\s+\S/.test(line));
  return block
    .slice(0, end < 0 ? undefined : end)
    .map((line) => line.trim())
    .join(' ');
}

/** The name in an archive's `SKILL.md`, wherever in the text it stands. */
export function nameLineOf(text: string): string | undefined {
  return valueOfKey(text, 'name');
}

export function folderNameOf(name: string): string {
  const folder = name
    .toLowerCase()
    .replace(/[^a-z0-9_-]/g, '-')
    .replace(/-+/g, '-')
    .replace(/^_+/, ''); // such folders are no skills
  return /[a-z0-9]/.test(folder) ? folder : 'skill';
}
